/**
 * A business in the Focused view, on a plan. Its Sales team has Maya as its lead, and Theo; nobody is on Finance.
 *
 *     const shop = await openBusiness({ held: true })
 *     shop.office.maybeLookBack({ asked: true })
 *     expect(await shop.reply('lead', 'All is well.')).toContain('[Look back on the week]')
 */
import { setImmediate as nextStep } from 'node:timers/promises'
import { expect } from 'vitest'
import { openOffice, type OpenedOffice, plansOf } from './office'
import { temporaryProject } from './project'
import { teamOf } from './team'

export const MANAGER_FILE = { '.halvo/agents/lead.md': '---\nname: Sam\norchestrator: true\n---\n' }

export const HIRE_FILES = {
  '.halvo/agents/maya.md': '---\nname: Maya\nrole: Writer\narea: sales\nhiredAt: 1\n---\nWrite well.\n',
  '.halvo/agents/theo.md': '---\nname: Theo\nrole: Scout\narea: sales\nhiredAt: 2\n---\n',
}

export type Business = ReturnType<typeof businessOf>

/** With `held`, turns are queued and none runs. With `isNew` there is only the manager, and no team. */
export async function openBusiness({
  held = false,
  isNew = false,
  plans = plansOf(),
} = {}): Promise<Business> {
  const files = { ...MANAGER_FILE, ...(!isNew && HIRE_FILES) }
  const opened = await openOffice(await temporaryProject({ files, git: false }), { plans })
  const { office } = opened
  office.held = held
  office.noteSeen()
  if (!isNew) {
    office.state.areas = [
      { id: 'sales', name: 'Sales', covers: 'Finding customers' },
      { id: 'finance', name: 'Finance', covers: 'The books' },
    ]
  }
  return businessOf(opened)
}

export function businessOf(opened: OpenedOffice) {
  const { office, events } = opened
  return {
    ...teamOf(opened),

    /** Ends the next queued turn of an agent, with a reply or as a failure, and gives its prompt. */
    reply: async (agentId: string, text: string | undefined): Promise<string> => {
      const item =
        office.mustGet(agentId).queue.shift() ?? expect.unreachable(`${agentId} has no turn queued`)
      office.tellWaiter(item, { ok: text !== undefined, text: text ?? 'Error: overloaded' })
      await nextStep()
      return item.prompt
    },

    /** The keys of the notices that weren't withdrawn. */
    openNotices: (): readonly string[] => {
      const open = new Set<string>()
      for (const event of events) {
        if (event.type === 'attention' && event.key) open.add(event.key)
        if (event.type === 'attention_resolved') open.delete(event.key)
      }
      return [...open]
    },
  }
}

/** Opens a business again as the app does after it was ended. */
export async function restart({ reopen, office: before }: Business): Promise<Business> {
  const opened = await reopen()
  opened.office.held = before.held
  opened.office.startDrive()
  return businessOf(opened)
}
