/**
 * The Agent Client Protocol, as far as the app reads it. Programs differ in what they leave out, so a field of the
 * wrong kind counts as missing, and no message is refused for it.
 */
import { fieldsOf, isRecord, isText } from '../../../shared/basics/shapes'
import type { Environment } from '../installFolders'

type Fields = Readonly<Record<string, unknown>>

/** How a runtime's program is started. */
export type Launch = {
  readonly bin: string
  readonly args: readonly string[]
  /** Laid over the engine's own; a variable that is undefined here is taken out of it. */
  readonly env?: Environment | undefined
  /** Known without running the program. */
  readonly version?: string | undefined
}

/** A tool server of the app, with both ways to reach it. */
export type AcpServer = {
  readonly name: string
  readonly http?: string | undefined
  readonly stdio: {
    readonly command: string
    readonly args: readonly string[]
    readonly env: readonly { readonly name: string; readonly value: string }[]
  }
}

/** What a session lets its owner choose among, and the way in which the choice is made. */
export type Choice = {
  readonly via: 'config' | 'models' | 'modes'
  readonly configId?: string | undefined
  readonly current: string
  readonly options: readonly Offer[]
}
export type Offer = { readonly value: string; readonly name: string }

type ChoiceKind = 'model' | 'mode' | 'thought_level'
export type Choices = Readonly<Record<'model' | 'mode' | 'effort', Choice | undefined>>

export type PermissionOption = { readonly optionId: string; readonly kind: string }

export type AcpUsage = {
  readonly inputTokens?: number | undefined
  readonly outputTokens?: number | undefined
  readonly cachedReadTokens?: number | undefined
  readonly cachedWriteTokens?: number | undefined
  readonly totalTokens?: number | undefined
}

/** The answer to a prompt, which ends it. */
export type PromptEnd = { readonly stopReason: string; readonly usage?: AcpUsage | undefined }

/** The code of an error by which a program asks for a sign-in. */
export const NEEDS_SIGN_IN = -32000

export const entriesOf = (value: unknown): readonly Fields[] =>
  Array.isArray(value) ? value.filter(isRecord) : []
export const textOf = (value: unknown): string | undefined => (isText(value) ? value : undefined)

/** What the answer that opens a session offers of one kind. */
export const choices = (answer: unknown, kind: ChoiceKind): Choice | undefined => {
  const { configOptions, models, modes } = fieldsOf(answer)
  const selects = entriesOf(configOptions).filter(({ type }) => type === 'select')
  const idOf = ({ configId, id }: Fields): string | undefined => textOf(configId ?? id)
  const select = selects.find(({ category }) => category === kind) ?? selects.find(one => idOf(one) === kind)
  if (select) {
    const flat = entriesOf(select.options).flatMap(one => ('group' in one ? entriesOf(one.options) : [one]))
    const current = textOf(select.currentValue) ?? ''
    return { via: 'config', configId: idOf(select), current, options: offers(flat, 'value') }
  }
  if (kind === 'model' && isRecord(models)) {
    const current = textOf(models.currentModelId) ?? ''
    return { via: 'models', current, options: offers(entriesOf(models.availableModels), 'modelId') }
  }
  if (kind === 'mode' && isRecord(modes)) {
    const current = textOf(modes.currentModeId) ?? ''
    return { via: 'modes', current, options: offers(entriesOf(modes.availableModes), 'id') }
  }
  return undefined
}

export const allChoices = (answer: unknown): Choices => ({
  model: choices(answer, 'model'),
  mode: choices(answer, 'mode'),
  effort: choices(answer, 'thought_level'),
})

export const permissionOptions = (value: unknown): readonly PermissionOption[] =>
  entriesOf(value).flatMap(({ optionId, kind }) =>
    isText(optionId) && isText(kind) ? { optionId, kind } : [],
  )

export const promptEnd = (answer: unknown): PromptEnd => {
  const { stopReason, usage } = fieldsOf(answer)
  const counts = Object.entries(fieldsOf(usage)).filter(
    ([, count]) => typeof count === 'number' && count >= 0,
  )
  return {
    stopReason: textOf(stopReason) ?? 'no_reason_given',
    usage: counts.length ? Object.fromEntries(counts) : undefined,
  }
}

const offers = (entries: readonly Fields[], field: string): readonly Offer[] =>
  entries.flatMap(({ [field]: value, name }) => (isText(value) ? { value, name: textOf(name) ?? value } : []))
