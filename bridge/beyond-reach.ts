/** How the shell says of a server that nothing gets through to it; the reason follows in brackets. */
export const BEYOND_REACH = "cannot be reached from this computer";
