import { workWith } from "../../quarn/own-program";
import { FOR_OTHER } from "../../quarn/work-for-other";
import { makersServices } from "./service";

/** Near a quarn's own ports, and always the same: computers that signed in keep the address. */
const PORT = 7880;

/** Says on one line what has the application use it, and ends with the program that started it. */
async function serve(folder: string): Promise<void> {
  process.stdin.on("end", () => process.exit(0)).resume();
  workWith(process.argv[1]);
  const { environment } = await makersServices(folder, { seed: "demo", port: PORT });
  console.log(JSON.stringify(environment));
}

// It is started with a folder for its data.
const [asked = "data/account"] = process.argv.slice(2);
const work = FOR_OTHER[asked] ?? (() => serve(asked));
work().catch((error: unknown) => {
  console.error("The account service failed:", error);
  process.exit(1);
});
