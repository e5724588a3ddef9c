/** After how many of a model's turns a card looks at its progress. */
export const TURNS = { default: 60, min: 10, max: 200 }

/** What a typed number of turns comes to. */
export const clampTurns = (text: string): number => {
  const turns = text.trim() ? Math.round(Number(text)) : NaN
  return Number.isFinite(turns) ? Math.min(TURNS.max, Math.max(TURNS.min, turns)) : TURNS.default
}
