/**
 * An address that plays this computer's on a network, and that no other run of the tests uses. On
 * Linux, all that begin with 127 are this computer's own.
 */
export const playedNetwork = (id = process.pid) =>
  `127.${1 + (id >> 16)}.${(id >> 8) & 255}.${id & 255}`;
