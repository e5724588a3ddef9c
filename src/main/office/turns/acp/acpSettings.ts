/** The model, effort and mode of a program's session, and what happens when the person's plan says no. */
import type { Effort } from '../../../../shared/accounts/effort'
import { isText } from '../../../../shared/basics/shapes'
import { usageLimitReset } from '../../../accounts/claudeLimits'
import { allChoices, type Choices, type Offer } from '../../../runtimes/acp/protocol'
import type { LiveAgent } from '../../agents/liveAgent'
import type { Office } from '../../office'
import { claudeOnly, modelOffer, modeOffer, namedOffer } from './choices'
import type { LiveAcp } from './liveAcp'

export const acpSettingsMethods = {
  /** The model that was chosen for an agent, unless it is one of Claude's. */
  acpModelName(this: Office, { info, config }: LiveAgent): string | undefined {
    const name = info.model ?? config.model ?? this.settings.defaults.model
    return name && !claudeOnly(name) ? name : undefined
  },

  /** What the person set comes first. An agent's record may also hold an effort that only follows Claude's model. */
  acpEffort(this: Office, { info, routed }: LiveAgent): Effort | undefined {
    return this.state.agents.get(info.id)?.effort ?? routed?.effort ?? info.effort
  },

  /**
   * Comes before every prompt: the person may have chosen anew, and a loaded session has forgotten its choices. One
   * that fails is let be, since each step is judged by the agent's mode all the same.
   */
  async applyAcpSettings(this: Office, agent: LiveAgent, sessionId: string): Promise<void> {
    const { acp, turn } = agent
    if (!acp) return
    const offered = (): Partial<Choices> => acp.sessions.get(sessionId) ?? {}
    await this.followTier(agent, sessionId)
    const effort = offered().effort?.options.find(({ value }) => value === turn?.effort)
    await choose(acp, sessionId, 'effort', effort)
    const { mode } = offered()
    await choose(
      acp,
      sessionId,
      'mode',
      mode && modeOffer(mode, turn?.cardId ? 'default' : this.liveMode(agent)),
    )
  },

  /** Has a session use the model that was named for its agent, or else that of the turn's tier. */
  async followTier(this: Office, agent: LiveAgent, sessionId: string): Promise<void> {
    const { acp, routed } = agent
    const model = acp?.sessions.get(sessionId)?.model
    if (!acp || !model) return
    const { current } = model
    const options = this.unrefused(this.runtimeOf(agent), model.options)
    const name = this.acpModelName(agent)
    const usual = acp.usualModels.get(sessionId) ?? current
    const offer = modelOffer(options, current, { name, routed, usual })
    if (offer?.value !== current) acp.usualModels.set(sessionId, usual)
    await choose(acp, sessionId, 'model', offer)
    if (name && offer && !namedOffer(model.options, name)) this.tellUnknownModel(agent, name, offer)
  },

  /** The person may have misspelled it, and would pay for another one without a word. */
  tellUnknownModel(this: Office, { acp, info, isCleared }: LiveAgent, name: string, used: Offer): void {
    if (!acp || acp.unknownModels.has(name) || isCleared) return
    acp.unknownModels.add(name)
    const text = `${acp.agent.name} offers no model “${name}”, so ${info.name} works on ${used.name}.`
    this.addMessage(info.id, { kind: 'note', tone: 'error', text })
  },

  /** The plan refused a session's model. Gives whether the session has another one now. */
  async nextAcpModel(this: Office, agent: LiveAgent, runtime: string, sessionId: string): Promise<boolean> {
    const { acp, routed } = agent
    const model = acp?.sessions.get(sessionId)?.model
    if (!acp || !model) return false
    for (let refused = model.current; ;) {
      this.refusedModels.set(runtime, new Set([...(this.refusedModels.get(runtime) ?? []), refused]))
      const offer = modelOffer(this.unrefused(runtime, model.options), undefined, { routed })
      if (!offer) return false
      if (await choose(acp, sessionId, 'model', offer)) return true
      // That says nothing about the plan.
      if (acp.agent.dead) throw new Error(`${acp.agent.name} stopped`)
      refused = offer.value
    }
  },

  /** The models that neither the plan nor the team refuses. */
  unrefused(this: Office, runtime: string, options: readonly Offer[]): readonly Offer[] {
    const refused = this.refusedModels.get(runtime)
    return options.filter(({ value, name }) => !refused?.has(value) && this.allowsModel(`${value} ${name}`))
  },

  /** Whether a session is on a model that the team forbids. Of some programs nobody knows the model. */
  onForbiddenModel(this: Office, { acp }: LiveAgent, sessionId: string): boolean {
    const model = acp?.sessions.get(sessionId)?.model
    if (!model) return false
    const { name = '' } = model.options.find(({ value }) => value === model.current) ?? {}
    return !this.allowsModel(`${model.current} ${name}`)
  },

  /** A program may change a session's choices by itself. */
  noteAcpChoices(
    this: Office,
    { acp }: LiveAgent,
    sessionId: string,
    update: Readonly<Record<string, unknown>>,
  ): void {
    const { sessionUpdate: kind, currentModeId } = update
    if (acp && kind === 'config_option_update') keep(acp, sessionId, allChoices(update))
    const mode = acp?.sessions.get(sessionId)?.mode
    if (acp && mode && kind === 'current_mode_update' && isText(currentModeId)) {
      keep(acp, sessionId, { mode: { ...mode, current: currentModeId } })
    }
  },

  /** Whether a text says that a plan is used up. If so, that plan takes no work until its limit resets. */
  acpLimit(this: Office, agent: LiveAgent, runtime: string, text: string): boolean {
    const until = usageLimitReset(text)
    if (until === undefined) return false
    this.endAtLimit(agent, { until }, runtime, text)
    return true
  },
}

/** Gives whether the session has that offer now. */
const choose = async (
  acp: LiveAcp,
  sessionId: string,
  kind: keyof Choices,
  offer: Offer | undefined,
): Promise<boolean> => {
  const choice = acp.sessions.get(sessionId)?.[kind]
  if (!choice || !offer) return false
  if (offer.value === choice.current) return true
  const now = await acp.agent.choose(sessionId, choice, offer.value).catch(() => undefined)
  if (now) keep(acp, sessionId, { ...now, [kind]: { ...(now[kind] ?? choice), current: offer.value } })
  return now !== undefined
}

const keep = ({ sessions }: LiveAcp, sessionId: string, now: Partial<Choices>): void => {
  const before = sessions.get(sessionId)
  if (!before) return
  const { model = before.model, mode = before.mode, effort = before.effort } = now
  sessions.set(sessionId, { model, mode, effort })
}
