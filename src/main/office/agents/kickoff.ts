/** A new project's first step: the lead hears the first goal, and answers with a small team and a sprint to approve. */
import { normalizeProfile, profileBrief } from '../../../shared/agents/projectProfile'
import { paragraphs } from '../../../shared/basics/words'
import type { FieldsOf } from '../../../shared/channels/actions'
import { detectParts, instructionFiles } from '../../agents/detection'
import type { Office } from '../office'

export const kickoffMethods = {
  async kickoff(this: Office, { goal, profile: given, writeAgentsMd }: FieldsOf<'kickoff'>): Promise<void> {
    // Only an empty chat offers it, and its button can be pressed twice before the first message shows.
    if (this.chatOf(this.leadId).list.length) return
    const lead = this.mustGet(this.leadId)
    // A profile that can't be normalized becomes an empty one, so the settings and the brief below
    // get one either way.
    const profile = normalizeProfile(given) ?? { parts: [], extras: [] }
    // A goal of only spaces becomes '': the chat then shows KICK_OFF, and the prompt carries
    // NO_GOAL.
    const wanted = goal.trim()
    this.setSettings({ ...this.settings, profile })
    const { agentsMd, claudeMd } = instructionFiles(this.folder)
    // Added before the first await, so that a second press during the detection below finds the
    // chat no longer empty. It shows just the goal, say "Add login", while the lead's prompt wraps
    // that in the brief and the steps.
    this.addMessage(this.leadId, { kind: 'user', text: wanted || KICK_OFF })
    const prompt = paragraphs(
      `${KICK_OFF} ${wanted ? `My first goal: ${wanted}` : NO_GOAL}`,
      profileBrief(profile, await detectParts(this.folder)),
      writeAgentsMd && !agentsMd && !claudeMd ? `${STEPS}\n${AGENTS_MD_STEP}` : STEPS,
      "Don't start any other work: I review the card and decide.",
    )
    // The office may have been disposed of while the parts were being detected. Nothing is queued
    // then, though the settings and the message stay.
    if (!this.disposed) this.enqueue(lead, { prompt, source: 'user', purpose: 'onboarding' })
  },
}

const KICK_OFF = 'Kick off this project.'

const NO_GOAL = "I haven't said what I want first: pick a sensible first goal from what you find, and say it."

/**
 * The numbering goes on in AGENTS_MD_STEP, so a step added here must change its 3 too.
 */
const STEPS = `1. Take a quick look through the folder: the README, the docs, how it is built and run, and what looks unfinished.
2. Call \`propose_kickoff\` once, with:
   - \`summary\`: what you learned, in two or three sentences.
   - \`members\`: the smallest team that can reach the goal. That is one to three specialists to start, since the team grows later as the work needs it. Give each instructions tailored to this project, and a one-line \`why\`.
   - A first sprint toward the goal: three to six cards, each with its problem, its solution, the files it touches and a done-when that a reviewer can check, the specialist it is for (by the name you gave them) and honest estimates.`

/**
 * Joined to STEPS only if it was asked for and the folder has neither instruction file.
 */
const AGENTS_MD_STEP =
  '3. There is no AGENTS.md yet. Write a short one at the project root: what this is, how to build, run and test it, the conventions, and where things are. Every agent reads it, whatever program runs it.'
