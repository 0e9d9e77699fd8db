/** A pasted text that is too long stays whole, and its length is shown until the user has shortened it. */
export const excessOf = (text: string, max: number) => (text.length > max ? `${text.length} / ${max}` : undefined);
