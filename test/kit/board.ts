/**
 * The board, used as a person would.
 *
 *     const board = await showBoard(page)
 *     await board.drag('menu', 'doing')              // with the real pointer; a card's id means before that card
 *     await board.open('menu')
 *     await board.typeInto('Done when', 'It has soup.')
 */
import type { KeyInput, Page } from 'puppeteer-core'
import { expect } from 'vitest'
import { openWindow } from './window'
import { typeOver } from './typeOver'

export type Board = ReturnType<typeof boardOn>

/** Goes to the board of the open project. */
export const showBoard = async (page: Page): Promise<Board> => {
  await page.locator('.sidebar ::-p-text(Board)').click()
  await page.waitForSelector('.board-column')
  return boardOn(page)
}

/** The board in a window whose engine the test plays. */
export const playBoard = async (...given: Parameters<typeof openWindow>) => {
  const window = await openWindow(...given)
  await window.page.setViewport({ width: 1400, height: 800 })
  /** What was sent since the last look. Actions keep their order, so one more tells that all are here. */
  const sent = async (): Promise<readonly object[]> => {
    await window.page.evaluate(() => app.act('p', { type: 'auto_continue' }))
    await expect.poll(() => window.actions.at(-1)?.type).toBe('auto_continue')
    return window.actions.splice(0).slice(0, -1)
  }
  return { ...window, sent, board: await showBoard(window.page) }
}

/** Presses one of the tools that the board's head keeps in its menu, as beside the Overview. */
export const openTool = async (page: Page, name: string): Promise<void> => {
  await page.locator('.board-head .board-more').click()
  await page.locator(`::-p-aria([name="${name}"][role="menuitem"])`).click()
}

export const face = (cardId: string): string => `.board-card[data-card="${cardId}"]`

export const boardOn = (page: Page) => {
  /** The middle of a card's title, or the empty foot of a column. */
  const pointAt = async (id: string): Promise<[x: number, y: number]> => {
    const element = await page.waitForSelector(`${face(id)} h3, [data-column="${id}"]`)
    return (element ?? expect.unreachable(`Nothing is called ${id}`)).evaluate((found): [number, number] => {
      const { left, top, height, bottom } = found.getBoundingClientRect()
      return [left + 20, found.matches('h3') ? top + height / 2 : bottom - 24]
    })
  }
  const moveTo = async (id: string): Promise<void> => page.mouse.move(...(await pointAt(id)), { steps: 4 })
  const lift = async (cardId: string): Promise<void> => {
    const [x, y] = await pointAt(cardId)
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x + 12, y + 2, { steps: 3 })
    await page.waitForSelector('.board-row-dragged')
  }
  const drop = async (): Promise<void> => {
    await page.mouse.up()
    await page.waitForSelector('.board-row-dragged', { hidden: true })
  }
  const named = (name: string, role: string) => page.locator(`::-p-aria([name="${name}"][role="${role}"])`)
  return {
    lift,
    moveTo,
    drop,
    drag: async (cardId: string, to: string): Promise<void> => {
      await lift(cardId)
      await moveTo(to)
      await drop()
    },
    keys: async (...keys: readonly KeyInput[]): Promise<void> => {
      for (const key of keys) await page.keyboard.press(key)
    },
    focus: (cardId: string): Promise<void> => page.focus(`${face(cardId)} .board-card-title`),
    /** The id of the card that has the keyboard. */
    focused: (): Promise<string | undefined> =>
      page.evaluate(() => document.activeElement?.closest<HTMLElement>('.board-card')?.dataset.card),
    /** The ids of a column's cards that are drawn. */
    cardsIn: (column: string): Promise<(string | undefined)[]> =>
      page.$$eval(`[data-column="${column}"] li[data-row]`, rows => rows.map(({ dataset }) => dataset.row)),
    open: async (cardId: string): Promise<void> => {
      await page.locator(`${face(cardId)} .board-card-title`).click({ offset: { x: 8, y: 8 } })
      await page.waitForSelector('.card-detail')
    },
    closed: (): Promise<unknown> => page.waitForSelector('.card-detail', { hidden: true }),
    sees: (text: string, within = 'body'): Promise<unknown> =>
      page.locator(`${within} ::-p-text(${JSON.stringify(text)})`).wait(),
    press: (name: string, role = 'button'): Promise<void> => named(name, role).click(),
    typeInto: (name: string, text: string): Promise<void> => typeOver(page, named(name, 'textbox'), text),
    valueOf: (name: string): Promise<string> =>
      named(name, 'textbox')
        .map(box => (box as HTMLInputElement).value)
        .wait(),
    choose: async (list: string, option: string): Promise<void> => {
      await named(list, 'combobox').click()
      await page.locator(`select:open ::-p-text(${JSON.stringify(option)})`).click()
    },
  }
}
