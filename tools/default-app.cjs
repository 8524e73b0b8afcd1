// What Electron does when it is given a folder: it loads the modules named by `-r`, then the folder's
// application. The program from the package registry comes without this part.
const { app } = require("electron");
const { readFileSync } = require("node:fs");
const { join, resolve } = require("node:path");

const args = process.argv.slice(1);
let folder = ".";
while (args.length) {
  const argument = args.shift() ?? "";
  if (argument === "-r") {
    require(resolve(args.shift() ?? ""));
  } else if (!argument.startsWith("-")) {
    folder = resolve(argument);
    break;
  }
}
const { name, productName, desktopName, version, main } = JSON.parse(
  readFileSync(join(folder, "package.json"), "utf8"),
);
app.setName(productName ?? name);
// Electron's own default application has these, and nobody else is told of them.
Reflect.get(app, "setAppPath").call(app, folder);
Reflect.get(app, "setVersion").call(app, version);
if (desktopName) Reflect.get(app, "setDesktopName").call(app, desktopName);
require(join(folder, main));
