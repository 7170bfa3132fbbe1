#perl
# Runs inside Modo. Prints its arguments, which are the command that Plonix sends next.
lxout("> " . join(" ", @ARGV));
