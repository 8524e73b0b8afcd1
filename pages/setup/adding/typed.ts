// Only whether what was typed can be right: the server and the printer know whether it is.

export const isAccessCode = (text: string) => /^[a-z\d]{8}$/i.test(text.trim());

export const isSerial = (text: string) => /^[a-z\d]{8,20}$/i.test(text.trim());

/** As "192.168.1.20", or a computer's name. */
export const isAddress = (text: string) => /^[a-z\d][a-z\d.-]*$/i.test(text.trim());

/** What is wrong with something typed; nothing while it is empty. */
const faultOf = (isRight: (text: string) => boolean, words: string) => (text: string) =>
  text.trim() && !isRight(text) ? words : "";

export const addressFault = faultOf(
  isAddress,
  "That is not an address: it looks like 192.168.1.20.",
);
export const serialFault = faultOf(
  isSerial,
  "That is not a serial number: it has 8 to 20 letters and digits, without spaces.",
);
export const codeFault = faultOf(
  isAccessCode,
  "That is not an access code: it has eight letters and digits.",
);
