/** What model calls cost: the list prices, and the dollars that token counts come to. */
import type { Tokens } from './costs'

/** US dollars for a million tokens of each kind. */
type Price = Tokens

type ModelPrice = {
  readonly id: string
  readonly name: string
  readonly price: Price
  /** The price of requests with more than `above` tokens of input, cached or not. */
  readonly long?: { readonly above: number; readonly price: Price }
}

/** The columns of the list below: input, output, cache writes for 5 minutes and for an hour, cache reads. */
const price = (
  input: number,
  output: number,
  cacheWrite5m: number,
  cacheWrite1h: number,
  cacheRead: number,
): Price => ({ input, output, cacheRead, cacheWrite5m, cacheWrite1h })

const MODEL_PRICES: readonly ModelPrice[] = [
  { id: 'claude-fable-5-1', name: 'Fable 5.1', price: price(10, 50, 12.5, 20, 0.25) },
  { id: 'claude-opus-5-5', name: 'Opus 5.5', price: price(4, 20, 5, 8, 0.2) },
  { id: 'claude-sonnet-5-5', name: 'Sonnet 5.5', price: price(2, 10, 2.5, 4, 0.1) },
  {
    id: 'claude-haiku-5-5',
    name: 'Haiku 5.5',
    price: price(0.1, 0.5, 0.125, 0.2, 0.01),
    long: { above: 100_000, price: price(0.5, 2.5, 0.625, 1, 0.05) },
  },
]

/** The prices of a model, by the id that a provider reports; nothing for one that isn't in the list. */
export const priceFor = (model: string): ModelPrice | undefined => {
  const reported = model.toLowerCase()
  return MODEL_PRICES.find(
    ({ id }) =>
      reported === id ||
      // Cloud providers put their own name in front, and a date or a version behind.
      reported.endsWith(`.${id}`) ||
      reported.startsWith(`${id}-`) ||
      reported.startsWith(`${id}@`) ||
      reported.includes(`/${id}`),
  )
}

/** A model in the list whose prices tell about what this one costs: of those too new for the list, one of its family. */
export const pricedLike = (model: string): string => {
  const isOfFamily = ({ id }: ModelPrice): boolean =>
    model.toLowerCase().includes(id.replace(/-\d+-\d+$/, ''))
  return (priceFor(model) ?? MODEL_PRICES.find(isOfFamily))?.id ?? model
}

/**
 * The dollars of a call, or null when its model isn't in the price list. `long` are those of its tokens that
 * belong to requests above the model's line.
 */
export const costOf = (model: string, tokens: Tokens, long: Tokens = NO_TOKENS): number | null => {
  const known = priceFor(model)
  if (!known) return null
  const total = costAt(known.price, tokens)
  return known.long ? total - costAt(known.price, long) + costAt(known.long.price, long) : total
}

const costAt = (price: Price, tokens: Tokens): number =>
  TOKEN_KINDS.reduce((sum, kind) => sum + price[kind] * tokens[kind], 0) / 1_000_000

/** Dollars in millionths, the unit in which the team server counts. */
export const toCredits = (usd: number): number => Math.round(usd * 1_000_000)

export const NO_TOKENS: Tokens = { input: 0, output: 0, cacheRead: 0, cacheWrite5m: 0, cacheWrite1h: 0 }

const TOKEN_KINDS = ['input', 'output', 'cacheRead', 'cacheWrite5m', 'cacheWrite1h'] as const

export const addTokens = (a: Tokens, b: Tokens): Tokens => ({
  input: a.input + b.input,
  output: a.output + b.output,
  cacheRead: a.cacheRead + b.cacheRead,
  cacheWrite5m: a.cacheWrite5m + b.cacheWrite5m,
  cacheWrite1h: a.cacheWrite1h + b.cacheWrite1h,
})

export const totalTokens = (tokens: Tokens): number =>
  TOKEN_KINDS.reduce((sum, kind) => sum + tokens[kind], 0)
