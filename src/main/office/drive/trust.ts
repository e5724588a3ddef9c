/** How far the owner trusts each hire, and who checks the work, with what in mind. */
import { REVIEWER_ID } from '../../../shared/agents/reviewer'
import type { AgentConfig, Trust } from '../../../shared/agents/agents'
import { lessonLines } from '../../../shared/agents/lessons'
import { CHECKER_NAME, CHECKER_ROLE, pickName } from '../../../shared/agents/names'
import { isHire } from '../../../shared/agents/teamOrder'
import { shorten } from '../../../shared/basics/cutText'
import { paragraphs } from '../../../shared/basics/words'
import { SETTLED_AFTER } from '../../../shared/landing/needsCheck'
import { agentFileById, updateAgentFile } from '../../agents/agentFiles'
import { appView } from '../../basics/appView'
import type { Office } from '../office'
import type { SavedAgent } from '../state/projectState'
import { finishTime } from './business'

const MOST_FACTS = 3000

export const trustMethods = {
  /** A hire's record. Until it has one, what it finished before approvals were counted counts as approved. */
  trustOf(this: Office, config: AgentConfig, saved: SavedAgent | undefined): Trust | undefined {
    if (!isHire(config)) return undefined
    if (saved?.trust) return saved.trust
    const { since = Infinity } = this.state.learning
    const earlier = this.state.tasks.list.filter(
      task => task.agentId === config.id && task.status === 'done' && finishTime(task) < since,
    )
    return { clean: Math.min(earlier.length, SETTLED_AFTER) }
  },

  /** The owner approved a hire's job, or sent one back. */
  countTrust(this: Office, workerId: string | undefined, delta: 1 | -1): void {
    this.changeTrust(workerId, trust => ({ ...trust, clean: Math.max(0, trust.clean + delta) }))
  },

  setTrustMode(this: Office, agentId: string, mode: NonNullable<Trust['mode']>): void {
    if (mode === 'always' || mode === 'trust') this.changeTrust(agentId, trust => ({ ...trust, mode }))
  },

  changeTrust(this: Office, agentId: string | undefined, change: (trust: Trust) => Trust): void {
    const hire = this.onTeam(agentId)
    const before = hire && this.trustOf(hire.config, this.state.agents.get(hire.info.id))
    if (!hire || !before) return
    const trust = change(before)
    hire.info = { ...hire.info, trust }
    this.saveAgent(hire.info.id, { trust })
    this.emitAgent(hire)
  },

  /** In the Focused view the app's own reviewer is a person too. A name that the owner gave it stays. */
  nameChecker(this: Office): void {
    const file = appView() === 'simple' ? agentFileById(this.folder, REVIEWER_ID) : undefined
    if (this.disposed || !file?.builtIn || (file.name !== 'Reviewer' && file.name !== REVIEWER_ID)) return
    const taken = [...this.agents.values()].flatMap(({ info }) => (info.id === REVIEWER_ID ? [] : info.name))
    try {
      updateAgentFile(file.path, {
        name: pickName([...taken, ...this.namesOnOffer()], [this.managerName()], CHECKER_NAME),
        role: CHECKER_ROLE,
      })
      this.takeInTeam()
    } catch (error) {
      console.error("Couldn't name the checker", error) // It checks as well without, and the next tick tries again.
    }
  },

  /** What a check of a worker's job reads besides the brief. */
  checkContext(this: Office, workerId: string | undefined): string {
    const worker = this.agents.get(workerId ?? '')?.info
    const area = this.areaById(worker?.area)
    const facts = this.projectFacts().trim()
    const knows = area?.knows?.trim()
    return paragraphs(
      facts && `## What the business knows\n\n${shorten(facts, MOST_FACTS)}`,
      knows && `## What the ${area?.name} team knows\n\n${knows}`,
      lessonLines(
        "## How the owner likes things\n\nLearned from the owner's corrections. Work that goes against one of these is a reason to send it back:",
        [...this.state.lessons, ...(area?.lessons ?? []), ...(worker?.lessons ?? [])],
      ),
    )
  },
}
