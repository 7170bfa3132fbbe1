#perl
# Runs inside Modo; install it in one of Modo's script directories.
# Moves the files of all render outputs. Argument: a directory that ends with a separator.
my ($directory) = @ARGV;

for my $index (0 .. lxq("query sceneservice renderOutput.N ? all") - 1) {
    my $output = lxq("query sceneservice renderOutput.id ? $index");
    lx("select.item {$output} set");
    my $file = lxq("item.channel renderOutput\$filename ?") or next;
    $file =~ s{.*[/\\]}{};
    lx("item.channel renderOutput\$filename {$directory$file}");
}
