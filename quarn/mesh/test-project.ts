/*
 * Builds small 3MF projects in memory, all from one wedge of four triangles. Each builder writes
 * the model as XML, in most cases adds the settings that sort objects onto plates, and zips the
 * texts under their paths. The ids tie these together: what a plate or a setting names must be an
 * object in the model.
 */
import { strToU8, unzipSync, zipSync } from "fflate";

/** A wedge, in mm. */
export const POINTS = [
  [0, 0, 0],
  [20, 0, 0],
  [0, 10, 0],
  [0, 0, 30],
] as const;
/**
 * Corners run counter-clockwise seen from outside, so the normals point outwards: the first face,
 * 0, 2, 1, looks down. The wedge encloses 20 × 10 × 30 / 6 = 1000 mm³.
 */
export const FACES = [
  [0, 2, 1],
  [0, 1, 3],
  [1, 2, 3],
  [0, 3, 2],
] as const;

/**
 * `paint` lands on the first triangle alone and must bring its own leading space, as it follows
 * the last attribute directly.
 */
const meshOf = (points: readonly (readonly number[])[], paint = "") => {
  const vertices = points.map(([x, y, z]) => `<vertex x="${x}" y="${y}" z="${z}"/>`).join("");
  return `<mesh><vertices>${vertices}</vertices><triangles>${FACES.map(([a, b, c], i) => `<triangle v1="${a}" v2="${b}" v3="${c}"${i ? "" : paint}/>`).join("")}</triangles></mesh>`;
};

const data = (key: string, value: string | number) => `<metadata key="${key}" value="${value}"/>`;

/** One wedge in copies: two on the first plate, the second of them turned, and one on the next. */
export function projectOfCopies(): Uint8Array {
  // Nine numbers of turn, then the shift. The second is a quarter turn about the vertical: x
  // becomes 60 − y and y becomes 10 + x, so the corner at 20, 0, 0 comes to 60, 30, 0.
  const copies = [
    "1 0 0 0 1 0 0 0 1 10 10 0",
    "0 1 0 -1 0 0 0 0 1 60 10 0",
    "1 0 0 0 1 0 0 0 1 300 10 0",
  ];
  const items = copies.map((transform) => `<item objectid="1" transform="${transform}"/>`).join("");
  // All copies are of object 1, so only the instance id, counted from 0 in the order of the items,
  // tells them apart.
  const held = (copy: number) =>
    `<model_instance>${data("object_id", 1)}${data("instance_id", copy)}</model_instance>`;
  return zipSync({
    "3D/3dmodel.model": strToU8(
      `<model><resources><object id="1" name="Wedge">${meshOf(POINTS)}</object></resources><build>${items}</build></model>`,
    ),
    "Metadata/model_settings.config": strToU8(
      `<config><plate>${held(0)}${held(1)}</plate><plate>${held(2)}</plate></config>`,
    ),
    "Metadata/project_settings.config": strToU8(JSON.stringify({ printer_model: "A1 mini" })),
  });
}

/** The same without plates of its own. */
export function copiesAlone(): Uint8Array {
  const { "Metadata/model_settings.config": _, ...files } = unzipSync(projectOfCopies());
  return zipSync(files);
}

/** A small file of one wedge in thousands of copies, each of which has its long name. */
export function projectOfLongNames(): Uint8Array {
  // The name is 6,000 characters long; written out for each of the 4,000 copies it would come to
  // 24 million, while the repeated text zips down to very little.
  const object = `<object id="1" name="${"wedge ".repeat(1000)}">${meshOf(POINTS)}</object>`;
  const build = '<item objectid="1"/>'.repeat(4000);
  const text = `<model><resources>${object}</resources><build>${build}</build></model>`;
  return zipSync({ "3D/3dmodel.model": strToU8(text) });
}

/**
 * The wedge in centimetres, put twice on two plates by way of a component. The second is red, holds
 * another wedge as a hole, and has its first face painted.
 */
export function testProject(): Uint8Array {
  // The model's unit is the centimetre, so 20 mm is written as 2.
  const mesh = (paint = "") =>
    meshOf(
      POINTS.map((point) => point.map((mm) => mm / 10)),
      paint,
    );
  // The shift is in the model's unit too: 5 is 50 mm along x.
  const part = (id: number) => `<component objectid="${id}" transform="1 0 0 0 1 0 0 0 1 5 0 0"/>`;
  const plate = (name: string, id: number) =>
    `<plate>${data("plater_name", name)}<model_instance>${data("object_id", id)}</model_instance></plate>`;
  // Mesh 1 is an ordinary part in object 2 and a hole in object 3, so a part's role belongs to the
  // object that holds it, not to the mesh. The item's shift of 30 adds to the component's 5, which
  // puts the second object 350 mm along x. Extruders count from 1, so extruder 2 takes the second
  // colour.
  return zipSync({
    "3D/3dmodel.model": strToU8(
      `<model unit="centimeter"><resources><object id="1">${mesh()}</object><object id="4">${mesh(' paint_supports="4"')}</object><object id="2"><components>${part(1)}</components></object><object id="3"><components>${part(4)}${part(1)}</components></object></resources><build><item objectid="2"/><item objectid="3" transform="1 0 0 0 1 0 0 0 1 30 0 0"/></build></model>`,
    ),
    "Metadata/model_settings.config": strToU8(
      `<config><object id="2">${data("name", "Nuts &amp; bolts")}<part id="1" subtype="normal_part">${data("name", "inner")}</part></object><object id="3">${data("extruder", 2)}${data("wall_loops", 5)}<part id="4" subtype="normal_part"></part><part id="1" subtype="negative_part">${data("name", "Hole")}</part></object>${plate("Left", 2)}${plate("", 3)}</config>`,
    ),
    "Metadata/project_settings.config": strToU8(
      JSON.stringify({
        filament_colour: ["#FFFFFFFF", "#C12E1FFF"],
        filament_settings_id: ["Bambu PLA Basic @BBL X1C", "Bambu PLA Basic @BBL X1C"],
        print_settings_id: "0.16mm Optimal @BBL X1C",
        different_settings_to_system: ["enable_support;ironing_type;layer_height"],
        enable_support: "1",
        support_type: "tree(auto)",
        ironing_type: "top",
        layer_height: "0.14",
      }),
    ),
  });
}

interface TestPart {
  /** Its name, its filament and its own settings. */
  told?: Record<string, string | number>;
  /** Attributes of its first triangle. */
  paint?: string;
}

/** Objects made of wedges, beside one another on a plate, with these settings and further files. */
export function projectOf(
  objects: readonly (TestPart & { parts?: TestPart[]; printable?: 0 })[],
  settings: Record<string, string | string[]> = {},
  more: Record<string, string> = {},
): Uint8Array {
  // An object without `parts` is its own single part: its settings stay on the object, as `told`
  // is taken out here, and its paint goes to the part.
  const each = objects.map(({ told = {}, printable = 1, ...one }, i) => {
    // The first object is 10 with parts 11, 12 and so on, the next is 20. A tenth part would get
    // the next object's id, so nine is the most.
    const id = 10 * (i + 1);
    const made: TestPart[] = one.parts ?? [one];
    const parts = made.map((part, n) => ({ id: id + n + 1, ...part }));
    // Values go into the XML as they are, so one with a quote or an ampersand must come already
    // escaped.
    const about = (of: TestPart["told"] = {}) => Object.entries(of).map(([k, v]) => data(k, v));
    const meshes = parts.map(
      ({ id, paint = "" }) => `<object id="${id}">${meshOf(POINTS, ` ${paint}`)}</object>`,
    );
    const inside = parts.map(({ id }) => `<component objectid="${id}"/>`).join("");
    const inner = parts.map(({ id, told }) => `<part id="${id}">${about(told).join("")}</part>`);
    // Without a unit the model is in mm: wedges 20 wide at every 40 leave gaps of 20.
    return {
      model: `${meshes.join("")}<object id="${id}"><components>${inside}</components></object>`,
      item: `<item objectid="${id}" printable="${printable}" transform="1 0 0 0 1 0 0 0 1 ${40 * i} 0 0"/>`,
      config: `<object id="${id}">${about(told).join("")}${inner.join("")}</object>`,
      held: `<model_instance>${data("object_id", id)}</model_instance>`,
    };
  });
  const all = (key: keyof (typeof each)[number]) => each.map((one) => one[key]).join("");
  // `more` comes last, so a file in it with one of these paths takes the place of the one built
  // here.
  const files = {
    "3D/3dmodel.model": `<model><resources>${all("model")}</resources><build>${all("item")}</build></model>`,
    "Metadata/model_settings.config": `<config>${all("config")}<plate>${all("held")}</plate></config>`,
    "Metadata/project_settings.config": JSON.stringify(settings),
    ...more,
  };
  return zipSync(Object.fromEntries(Object.entries(files).map(([k, v]) => [k, strToU8(v)])));
}
