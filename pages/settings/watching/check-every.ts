/** How often a print can be looked at, in seconds. */
export const CHECK_STEPS = [60, 300, 900, 1800, 3600, 7200, 14400];

/** In force while nobody has chosen, in seconds. */
const CHECK_DEFAULT = 1800;

/** The step nearest to an interval; each is a few times the one before, so their ratios count. */
export function stepOf(seconds: number): number {
  const wanted = Math.log(Math.max(1, seconds || CHECK_DEFAULT));
  const far = CHECK_STEPS.map((step) => Math.abs(Math.log(step) - wanted));
  return far.indexOf(Math.min(...far));
}

export function checkWords(seconds: number): string {
  const minutes = Math.round((seconds || CHECK_DEFAULT) / 60);
  if (minutes <= 1) return "Every minute";
  const hours = minutes / 60;
  if (hours === 1) return "Every hour";
  return Number.isInteger(hours) ? `Every ${hours} hours` : `Every ${minutes} minutes`;
}

/** US dollars; what costs less than one needs more decimals. */
export function dollars(amount: number): string {
  return `$${amount.toFixed(amount < 1 ? 4 : 2)}`;
}
