/** Claude's models as a picker names them, and which of them an agent is on. */
import type { AgentInfo } from '../agents/agents'
import { capitalized } from '../basics/words'
import type { ClaudeModel } from './accounts'

/** Offered until a turn has told which models the account has. */
const FALLBACK_MODELS: readonly ClaudeModel[] = ['opus', 'sonnet', 'haiku'].map(value => ({
  value,
  displayName: capitalized(value),
  description: '',
}))

/** The listed model that "default" stands for. Only its description says which. */
const defaultModelName = (models: readonly ClaudeModel[]): string | undefined => {
  const name = models.find(({ value }) => value === 'default')?.description.split(' · ')[0]
  return models.some(({ displayName }) => displayName === name) ? name : undefined
}

/** "Opus 4.5" for "claude-opus-4-5". Other makers' ids stay as they are. */
export const shortModel = (id: string | undefined): string | undefined => {
  const [, family, major, minor] = /claude-(\w+)-(\d+)-(\d+)/.exec(id ?? '') ?? []
  return family ? `${capitalized(family)} ${major}.${minor}` : id
}

export type ModelChoice = {
  readonly models: readonly ClaudeModel[]
  /** The agent's own pick, or else the one that it runs on without. */
  readonly current: ClaudeModel | undefined
  /** The one that it runs on without a pick, while it has none. Picking it pins nothing. */
  readonly usual: ClaudeModel | undefined
  readonly label: string
}

export const modelChoice = (
  { model, appliedModel, context }: Pick<AgentInfo, 'model' | 'appliedModel' | 'context'>,
  ofAccount: readonly ClaudeModel[] = [],
): ModelChoice => {
  const models = (ofAccount.length ? ofAccount : FALLBACK_MODELS).filter(({ value }) => value !== 'default')
  const withValue = (wanted: string | undefined) => models.find(({ value }) => value === wanted)
  const applied =
    models.find(({ resolvedModel }) => resolvedModel !== undefined && resolvedModel === appliedModel) ??
    withValue(appliedModel) ??
    models.find(({ displayName }) => displayName === defaultModelName(ofAccount))
  const current = withValue(model) ?? applied
  const label = current?.displayName ?? model ?? shortModel(appliedModel ?? context?.model) ?? 'Model'
  return { models, current, usual: model ? undefined : applied, label }
}
