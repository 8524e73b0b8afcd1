export type Family = "a" | "p1" | "x1" | "h2";

interface Named {
  value: Family;
  label: string;
  /** The models that it takes in. */
  name: string;
}

/** Printers of one family have the same screen and are set up in the same way. */
export const families: readonly Named[] = [
  { value: "a", label: "A1", name: "A1 and A1 mini" },
  { value: "p1", label: "P1", name: "P1P and P1S" },
  { value: "x1", label: "X1", name: "X1 series" },
  { value: "h2", label: "H2D", name: "H2D" },
];

const BEGINNINGS: Record<string, Family> = { A1: "a", P1: "p1", X1: "x1", H2: "h2" };

/** A model's family; none for a model that nobody knows. */
export const familyOf = (model: string): Family | undefined =>
  BEGINNINGS[model.trim().toUpperCase().slice(0, 2)];

/** What a serial number begins with tells the model. */
const serialPrefixes: Readonly<Record<string, string>> = {
  "00M": "X1C",
  "00W": "X1",
  "03W": "X1E",
  "01S": "P1P",
  "01P": "P1S",
  "030": "A1 mini",
  "039": "A1",
  "094": "H2D",
};

/** The model of a serial number, or an empty text. */
export const modelOfSerial = (serial: string): string =>
  serialPrefixes[serial.trim().toUpperCase().slice(0, 3)] ?? "";

const LAN_ONLY_PAGES: Record<Family, string> = {
  a: "Setting, then LAN Only Mode on the third page",
  p1: "Settings, then WLAN",
  x1: "the nut at the left, Settings, then LAN Only",
  h2: "the nut at the left, Settings, then LAN Only",
};

/** Where the page with LAN Only, the access code and the address is, to follow "On its screen:". */
export const lanOnlyPage = (family: Family | undefined): string =>
  family ? LAN_ONLY_PAGES[family] : "its LAN Only page (on a P1, under WLAN)";
