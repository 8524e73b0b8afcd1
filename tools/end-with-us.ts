import { type ChildProcess, spawn } from "node:child_process";
import { subscribe } from "node:diagnostics_channel";

/** Reads "+pid" and "-pid" lines and, once nobody writes any more, ends what is left. */
const KEEPER = `
trap '' INT TERM HUP
left=" "
while read -r line; do
  pid=\${line#?}
  case $line in
    +*) left="$left$pid " ;;
    -*) left="\${left%% $pid *} \${left#* $pid }" ;;
  esac
done
for pid in $left; do kill -TERM "$pid" 2>/dev/null; done
`;

/**
 * Has every program that is started from now on end with this one, even when this one is killed and
 * can end nothing itself.
 */
export function endWithUs(): void {
  // On Windows they end with the console.
  if (process.platform === "win32") return;
  const keeper = spawn("sh", ["-c", KEEPER], {
    stdio: ["pipe", "ignore", "ignore"],
    detached: true,
  });
  keeper.unref();
  keeper.stdin.on("error", () => {});
  (keeper.stdin as unknown as { unref(): void }).unref();
  subscribe("child_process", (message) => {
    const { process: child } = message as { process: ChildProcess };
    child.once("spawn", () => keeper.stdin.write(`+${child.pid}\n`));
    child.once("exit", () => keeper.stdin.write(`-${child.pid}\n`));
  });
}
