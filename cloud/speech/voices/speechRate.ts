/** Samples a second in what the speech engine speaks. */
export const speechRate = 16_000
