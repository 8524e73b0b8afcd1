/** The vision models that were tried on camera pictures, and how they did. */
const MODELS = [
  {
    value: "openai/gpt-6-luna",
    label: "GPT-6 Luna: cheap, saw empty plates for what they were",
  },
  {
    value: "google/gemini-3-flash-preview",
    label: "Gemini 3 Flash: surer, about twice the cost",
  },
  {
    value: "google/gemini-2.5-flash-lite",
    label: "Gemini 2.5 Flash Lite: cheapest, misread a clear picture",
  },
];

/** The models to choose from; one in use that is not among them stands by its own name. */
export function modelOptions(inUse: string): { value: string; label: string }[] {
  const known = MODELS.some(({ value }) => value === inUse);
  return known || !inUse ? MODELS : [...MODELS, { value: inUse, label: inUse }];
}
