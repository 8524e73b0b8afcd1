import { generateKeyPairSync, sign } from "node:crypto";

/** One value of a certificate's binary form: its kind, its length, its content. */
function der(kind: number, ...content: Uint8Array[]): Buffer {
  const body = Buffer.concat(content);
  const size = body.length;
  const length = size < 128 ? [size] : size < 256 ? [0x81, size] : [0x82, size >> 8, size & 255];
  return Buffer.concat([Buffer.from([kind, ...length]), body]);
}

const SEQUENCE = 0x30;
const text = (kind: number, value: string) => der(kind, Buffer.from(value));
const hex = (value: string) => Buffer.from(value, "hex");

const ECDSA_WITH_SHA256 = hex("06082a8648ce3d040302");
const COMMON_NAME = hex("0603550403");
const ALTERNATIVE_NAMES = hex("0603551d11");

/** Makes a key and a certificate by which a server proves to itself that it is `host`. */
export function certificateFor(host: string): { key: string; cert: string } {
  const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const algorithm = der(SEQUENCE, ECDSA_WITH_SHA256);
  const name = der(SEQUENCE, der(0x31, der(SEQUENCE, COMMON_NAME, text(0x0c, host))));
  const year = new Date().getUTCFullYear() % 100;
  const day = (of: number) => text(0x17, `${String(of % 100).padStart(2, "0")}0101000000Z`);
  const names = der(0x04, der(SEQUENCE, text(0x82, host)));
  const content = der(
    SEQUENCE,
    hex("a003020102"), // The third version.
    hex("020101"), // The first certificate of its maker.
    algorithm,
    name,
    der(SEQUENCE, day(year), day(year + 2)),
    name,
    publicKey.export({ type: "spki", format: "der" }),
    der(0xa3, der(SEQUENCE, der(SEQUENCE, ALTERNATIVE_NAMES, names))),
  );
  const signature = der(0x03, hex("00"), sign("sha256", content, privateKey));
  const whole = der(SEQUENCE, content, algorithm, signature).toString("base64");
  return {
    key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${whole.replace(/.{64}/g, "$&\n")}\n-----END CERTIFICATE-----\n`,
  };
}
