/**
 * The whole app on a project with the lead, Ada and Ben, and cards that are there from the start.
 *
 *     const { app, model, act, cardOf } = await startTeamApp([card('menu', { assignee: 'ada' })])
 *     await act({ type: 'card_move', id: 'menu', column: 'doing' })
 *     await expect.poll(() => cardOf('menu')).toMatchObject({ column: 'review' })
 */
import { expect } from 'vitest'
import type { View } from '../../src/shared/app/view'
import type { BoardCard } from '../../src/shared/board/board'
import type { OfficeAction } from '../../src/shared/channels/actions'
import type { Snapshot } from '../../src/shared/channels/officeEvents'
import { type App, startApp } from './app'
import { scriptedModel, tool } from './model'
import { temporaryProject } from './project'
import { TEAM_FILES } from './team'

type Options = {
  readonly view?: View
  readonly files?: Readonly<Record<string, string>>
  readonly env?: Readonly<Record<string, string>>
}

/** The call with which an agent says that its card is done. */
export const finish = tool('mcp__workspace__finish_card', { status: 'done' })

export async function startTeamApp(
  cards: readonly BoardCard[],
  { view = 'developer', files, env }: Options = {},
) {
  const model = await scriptedModel()
  // What the lead is told on the side doesn't matter unless a test has a rule for it.
  model.on(() => true, 'Noted.')
  const project = await temporaryProject({
    files: { ...TEAM_FILES, '.halvo/board.json': JSON.stringify({ cards }), ...files },
  })
  const started = await startApp({ project, env: { APP_VIEW_DEFAULT: view, ...env } })
  await started.page.setViewport({ width: 1400, height: 900 })
  return {
    app: started,
    model,
    project,
    ...officeIn(started),
  }
}

/** The office of a project in the app, and what is asked of it. */
export const officeIn = (started: App, id = 'project') => {
  const office = async (): Promise<Snapshot> =>
    (await started.page.evaluate(async id => (await app.getSnapshot()).offices[id], id)) ??
    expect.unreachable()
  return {
    office,
    cardOf: async (id: string) => (await office()).board.find(card => card.id === id || card.title === id),
    act: (action: OfficeAction) => started.page.evaluate((id, sent) => app.act(id, sent), id, action),
    /** Writes in the chat that is open. */
    write: async (text: string): Promise<void> => {
      await started.page.locator('.composer textarea').fill(text)
      await started.page.keyboard.press('Enter')
    },
    textsOf: (selector: string): Promise<string[]> =>
      started.page.$$eval(selector, all => all.map(({ textContent }) => textContent)),
  }
}
