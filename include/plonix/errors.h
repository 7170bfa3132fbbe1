#pragma once

namespace plonix {

/// The farm library's error numbers, as carried by `zelk::Exception`. The general ones are in
/// `zelk::Err`.
namespace FarmErr {
enum Number : int {
    NotTheMaster = 0x21000001,
    UnsupportedVersion = 0x21000001,
    UnknownMessageType = 0x21000002,
    UnknownProduct = 0x21000002,
};
}

}
