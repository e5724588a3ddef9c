/** Hiring, and the business as the Focused view runs it. */
import { REVIEWER_ID } from '../../../shared/agents/reviewer'
import { REVIEWER } from '../../../shared/agents/projectParts'
import { TEMPLATES } from '../../../shared/agents/templates'
import type { TeamAction } from '../../../shared/channels/actions'
import type { Handlers } from './handlers'

/**
 * Each entry is keyed by an action's type and gets the office and that action. Many pass its
 * fields straight to an office method; the others first check them against the agents, areas,
 * templates or proposals that the office has now, and do nothing when the target is gone or the
 * change is already made. The handlers keep no state of their own: what they change sits in the
 * office, and those that set a state field directly follow it with `driveChanged` or `persist`.
 */
export const TEAM_ACTIONS: Handlers<TeamAction> = {
  proposal_decision: (office, action) => office.decideProposal(action),
  proposal_brief: (office, { proposalId, brief }) => {
    const proposal = office.openProposals().find(({ id }) => id === proposalId)
    // A blank brief is dropped, so the proposal keeps the one it had. A proposal that is no longer
    // open stays untouched.
    if (proposal && brief.trim()) office.saveProposal({ ...proposal, brief: brief.trim() })
  },
  kickoff: (office, action) => office.kickoff(action),
  recommend_team: (office, { agentId, profile, sidebar = false }) => {
    if (profile) office.setSettings({ ...office.settings, profile })
    return office.askForRecommendations(agentId, { sidebar })
  },

  apply_template: (office, { id }) => {
    const template = TEMPLATES.find(template => template.id === id)
    if (!template) return
    const { label, agents, sprintGoal } = template
    const names = new Set([...office.agents.values()].map(({ info }) => info.name.toLowerCase()))
    // Names are compared in lower case: with “maya” on the team, a template's “Maya” is skipped
    // and only the others are written.
    const added = agents.filter(({ name }) => !names.has(name.toLowerCase()))
    for (const agent of added) office.writeHire(agent)
    // Called once, after the last file is written, and not at all when everybody was here already.
    if (added.length) office.takeInChoice()
    const what = added.length
      ? `Added ${added.map(({ name }) => name).join(', ')} from the ${label} team.`
      : `The ${label} team is already here.`
    const text = `${what} A good first sprint: “${sprintGoal}” Press Plan a sprint to start one.`
    office.addMessage(office.leadId, { kind: 'note', tone: 'info', text })
  },
  create_reviewer: office => {
    if (office.agents.has(REVIEWER_ID)) return
    office.writeHire(REVIEWER)
    office.takeInChoice()
  },
  area_lead: (office, { agentId }) => {
    const hire = office.agents.get(agentId)?.config
    const area = office.areaById(hire?.area)
    // Making the present lead the lead again also ends here, so the roster version goes up only
    // for a real change.
    if (!hire || hire.orchestrator || hire.builtIn || !area || area.leadId === agentId) return
    office.changeArea(area.id, { leadId: agentId })
    office.rosterVersion += 1
    office.driveChanged()
  },

  start_answer: (office, action) => office.startAnswer(action),
  start_anyway: (office, { agentId }) => office.startAnyway(agentId),
  start_edit: (office, { agentId, itemId, answer }) => office.startEdit(agentId, itemId, answer),
  week_start: (office, action) => office.startWeek(action),
  suggestion_start: (office, { id }) => office.startSuggestion(id),
  suggestion_dismiss: (office, { id }) => office.dismissSuggestion(id),
  routine_pause: (office, { areaId, routineId, paused }) => office.routinePause(areaId, routineId, paused),
  auto_continue: office => office.autoContinue(),

  welcome_seen: office => office.seeWelcome(),
  first_job_seen: office => {
    // A repeated report stops here, without another `driveChanged`.
    if (office.state.firstJobSeen) return
    office.state.firstJobSeen = true
    office.driveChanged()
  },
  owner_away: office => {
    office.state.ownerAwayAt = Date.now()
    office.persist()
  },

  lesson_undo: (office, { lessonId }) => office.undoLesson(lessonId),
  lesson_edit: (office, { lessonId, text }) => office.editLesson(lessonId, text),
  // `||` also replaces an empty `from` with the default, which `??` would let through.
  lesson_add: (office, { text, from }) =>
    office.addLessonAt('business', text, from || "Added on the checker's page"),
  area_knows: (office, { areaId, knows }) => office.setAreaKnows(areaId, knows),
  trust_set: (office, { agentId, mode }) => office.setTrustMode(agentId, mode),
  trust_folder: (office, { trusted }) => office.trustFolder(trusted),
}
