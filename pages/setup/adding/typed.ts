// Only whether what was typed can be right: the server and the printer know whether it is.

export const isAccessCode = (text: string) => /^[a-z\d]{8}$/i.test(text.trim());

export const isSerial = (text: string) => /^[a-z\d]{8,20}$/i.test(text.trim());

/** As "192.168.1.20", or a computer's name. */
export const isAddress = (text: string) => /^[a-z\d][a-z\d.-]*$/i.test(text.trim());
