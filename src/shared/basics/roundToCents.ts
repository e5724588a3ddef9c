/**
 * Halves round upward: 0.125 becomes 0.13, but -0.125 becomes -0.12.
 */
export const roundToCents = (usd: number): number => Math.round(usd * 100) / 100
