#perl
# Runs inside Modo. Names the image of a slice. Argument: the name, without a directory.
# The first render output that saves a file gets that name. Others get it as a prefix.
my ($slice) = @ARGV;

my $renamed = 0;
for my $index (0 .. lxq("query sceneservice renderOutput.N ? all") - 1) {
    my $output = lxq("query sceneservice renderOutput.id ? $index");
    lx("select.item {$output} set");
    my $path = lxq("item.channel renderOutput\$filename ?") or next;
    my ($directory, $file) = $path =~ m{^(.*[/\\]|)(.*)$};
    my $name = $renamed++ ? "${slice}_$file" : $slice;
    lx("item.channel renderOutput\$filename {$directory$name}");
}
