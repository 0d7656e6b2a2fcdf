/** "1 item", "3 items". */
export const countText = (count: number, thing: string) => `${count} ${thing}${count === 1 ? '' : 's'}`
