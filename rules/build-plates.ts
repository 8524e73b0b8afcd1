import type { Printer } from "../protocol";

/** Whether a printer may print what asks for this type of plate: nobody may have said which one is on it. */
export const mayHavePlate = ({ buildPlate }: Printer, type: string): boolean =>
  !type || !buildPlate || buildPlate.type === type;
