#pragma once

// Every event of the library. Prefer the header of one family where that is enough.

#include <plonix/appevents.h>
#include <plonix/engineevents.h>
#include <plonix/fileevents.h>
#include <plonix/jobevents.h>
#include <plonix/productevents.h>
#include <plonix/settingevents.h>
#include <plonix/workevents.h>
