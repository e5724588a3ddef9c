/** Which of the models and modes that a session offers fits an agent. */
import type { TierModel } from '../../../../shared/accounts/routing'
import type { PermissionMode } from '../../../../shared/permissions/permissions'
import type { Choice, Offer } from '../../../runtimes/acp/protocol'

/** Such a name means nothing to any other runtime. */
export const claudeOnly = (model: string): boolean => /opus|sonnet|haiku|claude|fable/i.test(model)

/** The offer for a tier's hint and effort; nothing when there is no reason to leave the current model. */
const routedModel = (
  options: readonly Offer[],
  current: string | undefined,
  hint?: string,
  effort?: string,
): Offer | undefined => {
  const family = hint ? options.filter(offer => says(offer, hint)) : []
  const pool = family.length ? family : options
  const now = pool.find(({ value }) => value === current)
  const line = now ? pool.filter(({ value }) => baseOf(value) === baseOf(now.value)) : pool
  const withEffort = line.find(offer => effort && wordsOf(offer).split(/\W+/).includes(effort.toLowerCase()))
  return withEffort ?? now ?? middling(family)
}

type Wanted = {
  readonly name?: string | undefined
  readonly routed?: TierModel | undefined
  /** What the program itself has the session use. */
  readonly usual?: string | undefined
}

/** The offer that a name means. */
export const namedOffer = (options: readonly Offer[], name: string): Offer | undefined =>
  options.find(({ value }) => value.toLowerCase() === name.toLowerCase()) ??
  options.find(offer => says(offer, name))

/** The model for a prompt: the one named, or the tier's, or else the program's own while that is among the offers. */
export const modelOffer = (
  options: readonly Offer[],
  current: string | undefined,
  { name, routed, usual }: Wanted,
): Offer | undefined => {
  const withValue = (wanted: string | undefined) => options.find(({ value }) => value === wanted)
  const asked = name
    ? namedOffer(options, name)
    : routed && (routedModel(options, current, routed.model, routed.effort) ?? withValue(current))
  return asked ?? withValue(usual) ?? withValue(current) ?? middling(options)
}

const CAREFUL = /default|ask|read.?only/
const MODE_WORDS: Readonly<Record<PermissionMode, RegExp>> = {
  plan: /plan|ask|read.?only/,
  default: CAREFUL,
  dontAsk: CAREFUL,
  acceptEdits: /auto|accept|edit|build|write/,
  auto: /auto|agent|build/,
  bypassPermissions: /full|yolo|bypass|danger|auto|build/,
}

/** The session's mode for one of the app's; nothing when it keeps its own. */
export const modeOffer = ({ options, current }: Choice, mode: PermissionMode): Offer | undefined => {
  const fitting = options.find(offer => MODE_WORDS[mode].test(wordsOf(offer)))
  // Its own isn't one that an earlier prompt left it in.
  const isSpecial = (offer: Offer): boolean => /plan|full|yolo|bypass|danger/.test(wordsOf(offer))
  const isLeftOver = options.some(offer => offer.value === current && isSpecial(offer))
  return fitting ?? (isLeftOver ? options.find(offer => !isSpecial(offer)) : undefined)
}

const wordsOf = ({ value, name }: Offer): string => `${value} ${name}`.toLowerCase()
const says = (offer: Offer, text: string): boolean => wordsOf(offer).includes(text.toLowerCase())
const baseOf = (value: string): string | undefined => value.split(/[/:@]/, 1)[0]
const middling = (options: readonly Offer[]): Offer | undefined =>
  options.find(offer => says(offer, 'medium')) ?? options[0]
