#perl
# Runs inside Modo; install it in one of Modo's script directories.
# Sets the frames to render. Arguments: the first frame and the last frame.
my ($first, $last) = @ARGV;

lx("select.item Render");
lx("item.channel polyRender\$first $first");
lx("item.channel polyRender\$last $last");
