/** Which files are parts, and which can be opened: told by the end of a name or a path. */
export const PART_EXTENSIONS = ["stl", "obj", "3mf", "step", "stp", "amf", "glb", "gltf", "fbx"];

/** What Linux calls the kinds of files that a file manager may offer to open here. */
export const MIME_TYPES = {
  stl: "model/stl",
  obj: "model/obj",
  "3mf": "model/3mf",
  step: "model/step",
  amf: "application/x-amf",
  glb: "model/gltf-binary",
  gltf: "model/gltf+json",
  scad: "application/x-openscad",
};

/** The same kinds, as a person reads them. */
export const PART_KINDS = "STL, OBJ, 3MF, STEP, AMF, glTF and FBX";

const PART = new RegExp(`\\.(${PART_EXTENSIONS.join("|")})$`, "i");
const SLICED = /\.gcode\.3mf$/i;
const ENDING = new RegExp(`(\\.gcode)?${PART.source}`, "i");

export const isPartFile = (name: string) => PART.test(name) && !SLICED.test(name);
export const isZipFile = (name: string) => /\.zip$/i.test(name);
export const isScadFile = (name: string) => /\.scad$/i.test(name);
export const isOpenable = (name: string) => isPartFile(name) || isZipFile(name) || isScadFile(name);

/** A name without the ending of a part's or a sliced file. */
export const stripExt = (name: string) => name.replace(ENDING, "");
