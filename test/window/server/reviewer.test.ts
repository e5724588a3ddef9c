/*
 * Follows one card across two computers: Ana's agent writes a file for it, Ben approves it on his
 * board, and the result is committed in Ana's repository. The model is scripted, and the card's
 * column on Ben's board tells when each stage is over.
 */
import { expect, it } from 'vitest'
import { face, showBoard } from '../../kit/board'
import { ON_BRANCHES } from '../../kit/branches'
import { hasKeyring } from '../../kit/keyring'
import { type ModelRequest, scriptedModel, tool } from '../../kit/model'
import { TEAM_FILES, TURNS } from '../../kit/team'
import { teammates } from '../../kit/teammates'

it.runIf(hasKeyring)(
  "a teammate approves from his own computer what Ana's agent has made on hers",
  async () => {
    const model = await scriptedModel()
    model.on(/./, 'Good.')
    model.on(
      /New task from/,
      ({ text }: ModelRequest) => {
        // The agent works in a checkout whose path is known only from its prompt: from "own
        // checkout, /tmp/a," this takes /tmp/a.
        const folder = /own checkout, (\S+),/.exec(text)?.[1]
        return tool('Write', { file_path: `${folder}/menu.md`, content: 'Soup' })
      },
      tool('mcp__workspace__finish_card', { status: 'done' }),
      'It is written.',
    )
    const files = { ...TEAM_FILES, '.halvo/settings.json': JSON.stringify(ON_BRANCHES) }
    const { ana, ben } = await teammates({ shared: true, files })
    await ana.act({
      type: 'card_save',
      card: { id: 'Menu', title: 'Menu', description: 'Write it.', assignee: 'ada', reviewer: 'person:Ben' },
    })
    await ana.act({ type: 'card_move', id: 'Menu', column: 'doing' })

    const board = await showBoard(ben.app.page)
    await ben.app.page.waitForSelector(`[data-column=review] ${face('Menu')}`, TURNS)
    await board.open('Menu')
    await ben.app.page.locator('::-p-aria([name="Approve"][role="button"])').click()
    await ben.app.page.waitForSelector(`[data-column=done] ${face('Menu')}`, TURNS)
    // Lists the subjects of commits that dev has and main lacks, so the approval made exactly one,
    // named after the card.
    expect(await ana.project.git('log', '--format=%s', 'main..dev')).toBe('Menu')
  },
)
