/** The tools by which a lead keeps what every agent is told: of the person, the project and the company. */
import { z } from 'zod'
import { isCutForAgents, LONGEST_CONTEXT } from '../../../shared/agents/context'
import { addToProfile } from '../../../shared/agents/profile'
import { readProfile, readWorkspaceFacts, writeWorkspaceFacts } from '../../files/profile'
import { refusal } from '../../tools/toolReply'
import { changedSinceSeen, noteSeen } from './notesSeen'
import { defineTool } from './tool'

/**
 * Calling this saves nothing. It posts a message with the offer in the agent's chat, and the reply
 * tells the agent not to wait for the answer.
 */
export const profileSuggest = defineTool({
  name: 'profile_suggest',
  description:
    'Offer to save something you learned about the user to their private profile, which every agent gets when they talk to them, in every project: their role, their expertise, how they like answers, or a fact (such as "runs a bakery" or "prefers short answers"). They see Save and Not now, and nothing is saved without Save. Offer each fact once, and never anything about someone else.',
  input: {
    field: z.enum(['role', 'expertise', 'preferences', 'facts']),
    value: z.string().describe('A few words, as it should read in the profile'),
  },
  run: ({ office, agent }, { field, value }) => {
    if (!value.trim()) return refusal('The value is empty. Send what should be saved.')
    const profile = readProfile()
    // Compares by identity, not by content. It relies on addToProfile returning the very same
    // object when the value adds nothing; if that ever returned a fresh copy, known facts would be
    // offered again.
    if (addToProfile(profile, field, value) === profile) return { text: "It's already in their profile." }
    office.addMessage(agent.info.id, { kind: 'profile_offer', field, value: value.trim() })
    return { text: "Offered. They'll press Save or Not now; carry on with your answer." }
  },
})

export const factsWrite = defineTool({
  name: 'facts_write',
  description:
    'Replace the shared facts every agent gets each turn. The layer "project" is for this project: its stack, where things are, decisions that hold. "workspace" is for the whole company: brand, customers, conventions; only a project that shares with the workspace can write it. Write short bullet lines, and keep what is still true: if you haven\'t seen the facts as they stand, nothing is saved and you get them whole first. Nothing personal about the user belongs here.',
  input: { layer: z.enum(['project', 'workspace']), body: z.string().describe('The whole new facts') },
  run: ({ office, agent }, { layer, body }) => {
    const isProject = layer === 'project'
    // Comes before the facts are read, because the refusal further down quotes them in full. A
    // project that keeps its docs private is thus not shown the workspace's facts either.
    if (!isProject && office.settings.docSharing !== 'workspace') {
      return refusal(
        "This project keeps its docs private, so it can't write workspace facts. Use the project layer.",
      )
    }
    // A new session has seen none of what the last one did.
    const id = `${layer} facts ${agent.info.sessionId}`
    // Facts are not notes, so they are given the shape that notesSeen works with. The layer is
    // part of the id, so having seen the project's facts doesn't count for the workspace's.
    const current = { id, body: isProject ? office.projectFacts() : readWorkspaceFacts(), updatedBy: '' }
    if (changedSinceSeen(agent, current)) {
      // The refusal carries the whole text, so it counts as seen from here on. Without this the
      // second call would be refused just like the first; with it, that call passes unless the
      // facts changed in between.
      noteSeen(agent, current)
      return refusal(
        `Not saved yet: the facts hold more than you have seen. This is all of them. Call facts_write again with what should stand from now on, and keep each line that is still true.\n\n${current.body.trim()}`,
      )
    }
    if (isProject) office.saveProjectFacts(body)
    else writeWorkspaceFacts(body)
    // The new text counts as seen, so the agent can write again in the same session without being
    // shown its own words first.
    noteSeen(agent, { ...current, body })
    const saved = isProject ? 'Project facts saved.' : 'Workspace facts saved.'
    // Text that is too long is still saved whole. The agent just gets a warning, with the limit of
    // the layer and the trimmed length.
    return {
      text: isCutForAgents(body, layer)
        ? `${saved} But agents are only told the first ${LONGEST_CONTEXT[layer]} characters of these ${body.trim().length}. Shorten them, so that nothing is lost on them.`
        : saved,
    }
  },
})
