import { makersServices } from "./service";

/** Near a quarn's own ports, and always the same: computers that signed in keep the address. */
const PORT = 7880;

// Started with a folder for its data, it says on one line what has the application use it.
const [folder = "data/account"] = process.argv.slice(2);
makersServices(folder, { seed: "demo", port: PORT })
  .then(({ environment }) => console.log(JSON.stringify(environment)))
  .catch((error) => {
    console.error("The account service could not be started:", error);
    process.exit(1);
  });

// It ends with the program that started it.
process.stdin.on("end", () => process.exit(0)).resume();
