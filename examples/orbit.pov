// Six coloured balls circle a mirror ball. The animation repeats after 24 frames.
#version 3.7;
global_settings { assumed_gamma 1 }

camera { location <0, 2.6, -7> look_at <0, 0.8, 0> right x * image_width / image_height angle 52 }
light_source { <-5, 8, -5> rgb 1.1 }
sky_sphere { pigment { gradient y color_map { [0 rgb <0.8, 0.85, 1>] [0.6 rgb <0.1, 0.25, 0.7>] } } }
plane { y, 0 pigment { checker rgb 0.75, rgb 0.2 } finish { ambient 0.15 reflection 0.1 } }
fog { distance 30 rgb <0.8, 0.85, 1> fog_type 2 fog_alt 0.6 }

sphere { <0, 1.2, 0>, 1.2 pigment { rgb 0.05 } finish { reflection 0.85 specular 1 roughness 0.002 } }

#for (Ball, 0, 5)
    #local Turn = Ball / 6 + frame_number / 24;
    #local Hue = 2 * pi * Ball / 6;
    sphere {
        <2.4, 0.4 + 0.7 * abs(sin(4 * pi * Turn)), 0>, 0.4
        rotate y * 360 * Turn
        pigment { rgb 0.5 + 0.48 * <cos(Hue), cos(Hue + 2.1), cos(Hue + 4.2)> }
        finish { ambient 0.15 specular 0.6 roughness 0.01 reflection 0.08 }
    }
#end
