#pragma once

#include <plonix/distributornames.h>
#include <plonix/processnames.h>

/// The names of the parameters and commands that RenderJob::FillProduct adds.
namespace plonix {

// The scene.
inline constexpr const char* p_Scene = "Scene";
/// The FramePattern of the scene's files; empty if the scene is a single file.
inline constexpr const char* p_SceneNameFormat = "SceneNameFormat";
inline constexpr const char* p_TranslateSceneContents = "TranslateSceneContents";
inline constexpr const char* p_FontSyncFolder = "FontSyncFolder";

// Detecting and checking images.
inline constexpr const char* p_ReportImages = "ReportImages";
inline constexpr const char* p_DetectFormat = "DetectImageFormat";
inline constexpr const char* p_CheckImages = "CheckImages";
inline constexpr const char* p_PostJobValidation = "PostJobValidation";
inline constexpr const char* p_DeleteBadImages = "DeleteBadImages";
inline constexpr const char* p_MinimumImageSize = "MinimumImageSize";
inline constexpr const char* p_ImageFormat = "ImageFormat";
inline constexpr const char* p_InitImageFormat = "InitImageFormat";
inline constexpr const char* p_ImageFile = "ImageFile";
inline constexpr const char* p_ImageFileList = "ImageFileList";
/// Where relative image names lie. Only some products have it.
inline constexpr const char* p_ImageDir = "ImageDir";
/// The template of the renderer's arguments. Only some products have it.
inline constexpr const char* p_CommandString = "CommandString";

// Viewers.
inline constexpr const char* p_ViewFrame = "ViewFrame";
inline constexpr const char* p_ViewSequence = "ViewSequence";
inline constexpr const char* p_FormatSpecifier = "FormatSpecifier";
inline constexpr const char* p_RepeatSpecifier = "RepeatSpecifier";
inline constexpr const char* p_SequenceName = "SequenceName";

// Commands and their itemizers.
inline constexpr const char* c_ViewCommand = "View Frame";
inline constexpr const char* c_ViewSequence = "View Sequence";
inline constexpr const char* c_Framewatchs = "Framewatchs";
inline constexpr const char* c_GoToScene = "Explore Scene Folder";
inline constexpr const char* c_GoToImages = "Explore Images Folder";
inline constexpr const char* i_ViewSequence = "View Sequence Itemizer";
inline constexpr const char* i_GoToImages = "Go To Images Itemizer";

// Described by no product.
/// The patterns that the master has added to "ImageFormat". Jobs that were submitted before this value
/// existed do not have it.
inline constexpr const char* p_DetectedFormats = "DetectedImageFormats";
/// The part of "DetectedImageFormats" that was read from the scene, and that a copy of the job keeps.
inline constexpr const char* p_SceneFormats = "SceneImageFormats";
/// The patterns of all images that units have reported, which the commands on images offer too. No check
/// uses them, because a single name does not tell for certain which digits are the frame's number.
inline constexpr const char* p_ReportedFormats = "ReportedImageFormats";
/// Set in a unit whose "ImageFileList" was too long to be sent. The list then has only later images.
inline constexpr const char* p_ImagesLeftOut = "ImagesLeftOut";

}
