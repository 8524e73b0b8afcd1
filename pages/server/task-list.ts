import { tasks } from "./transport";

/** What the server does in the background besides printing, for `read`. */
export const taskList = { key: "tasks", load: () => tasks.listTasks({}) };
