/** The tools by which agents of the Focused view learn what they need: at their start, and from the owner's words. */
import { z } from 'zod'
import { isHire } from '../../../shared/agents/teamOrder'
import { refusal } from '../../tools/toolReply'
import { MAX_ITEMS } from '../prompts/startPrompts'
import { maybeText } from './inputs'
import { type Caller, defineTool, inFocusedView, type Tool } from './tool'

const startChecklist = defineTool({
  name: 'start_checklist',
  description:
    'Once, at the start: what you need before your first job, shown to the owner as your Getting started list. Questions for the owner, tools you need (handed to IT), things to read. Ask only what you truly need. Never passwords, keys or sign-in codes.',
  alwaysLoad: true,
  // Asked for the calling agent, and both parts must hold: the manager doesn't get a checklist in
  // the Focused view, nor does a hire outside it, unless isHire or the view says otherwise.
  offered: ({ agent }) => inFocusedView() && isHire(agent.config),
  input: {
    items: z
      .array(
        z.object({
          kind: z.enum(['question', 'tool', 'read']),
          text: z
            .string()
            .describe('One plain sentence: the question, what the tool is for, or what to read'),
        }),
      )
      .max(MAX_ITEMS)
      .describe(`At most ${MAX_ITEMS}; empty if you need nothing`),
  },
  // An empty list is valid input and is passed on too, so an agent that needs nothing can still
  // report that.
  run: ({ office, agent }, { items }) => office.takeStartList(agent, items),
})

/** The manager learns for the business or any team; everybody else for themselves or their own team. */
const remember = (isManager: boolean): Tool =>
  defineTool({
    name: 'remember',
    description: `Record a lasting preference the owner states ("don't do X", "always Y") as one short plain sentence. Not for one-off instructions about the current job. The owner sees "Noted for next time" with Undo.`,
    alwaysLoad: true,
    // There are two tools called "remember", and this keeps an agent from being offered both: an
    // orchestrator matches the one built with true, others the one built with false. Built-in
    // agents get neither.
    offered: ({ agent: { config } }: Caller) =>
      inFocusedView() && !config.builtIn && config.orchestrator === isManager,
    input: {
      text: z.string().describe('One short plain sentence, e.g. Keep subject lines under six words.'),
      level: z.enum([isManager ? 'business' : 'me', 'team']).describe("Who it's for"),
      team: maybeText("The team's name, when level is team (manager only)"),
    },
    run: ({ office, agent: { info, turn } }, { text, level, team }) => {
      // The manager has to name the team. For everybody else the team input is ignored and their
      // own area is used, so they can't record something for another team.
      const areaId = isManager ? office.resolveArea(team) : office.areaById(info.area)?.id
      // A missing area matters at level "team" alone. At the other levels it may stay undefined,
      // as when the manager notes something for the business and names no team.
      if (level === 'team' && !areaId) return refusal(`No such team. Use a team's name, or level "business".`)
      // For Maya this reads "Noted by Maya", with " during a job" added when her turn runs a task.
      const from = `Noted by ${info.name}${turn?.taskId ? ' during a job' : ''}`
      const at = { agentId: info.id, areaId, chatId: info.id }
      // The agent says "me", but the lesson is stored at level "hire"; "business" and "team" go
      // through unchanged. The agent is told that it was recorded just when addLessonAt returns
      // something truthy.
      return office.addLessonAt(level === 'me' ? 'hire' : level, text, from, at)
        ? {
            text: `Recorded. The owner already sees "Noted for next time" with Undo, so don't repeat it in your reply; carry on.`,
          }
        : refusal("Couldn't record it.")
    },
  })

/**
 * Both versions of remember have to be in the list, since whether one applies is decided for each
 * caller through offered.
 */
export const LEARNING_TOOLS: readonly Tool[] = [startChecklist, remember(true), remember(false)]
