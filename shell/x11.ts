/** A window can be put in its place, sized and kept on top only under X11. */
export const ON_X11 = "--ozone-platform=x11";

/** Whether a start lacks the switch. Set by the application itself, it would come too late. */
export const lacksX11 = (args: string[], env = process.env) =>
  process.platform === "linux" &&
  Boolean(env.WAYLAND_DISPLAY && env.DISPLAY) &&
  !args.some((argument) => argument.startsWith("--ozone-platform"));
