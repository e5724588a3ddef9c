/** A board of 5,000 cards, 4,000 of them in Done: against one of 50, against its own events, and frame by frame. */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { BoardCard, BoardColumn } from '../src/shared/board/board'
import { briefFrom } from '../src/shared/board/briefs'
import type { OfficeAction } from '../src/shared/channels/actions'
import { storageKey } from '../src/window/app/state/local'
import { endEngine } from '../test/kit/engine'
import { startEngine, windowPage } from './app'
import { detail, median, print, ratio } from './ratio'
import { busyTime } from './windowTime'
import { allWrite, hireWriters, startWritingModel, timeFrames, withinAFrame } from './writers'

const RUNS = 9
const BOARDS = { small: 50, large: 5000 }

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const model = await startWritingModel(folder)

const small = await openBoard('small')
const few = await timeSteps(small)
await endEngine(small.engine)
const large = await openBoard('large')
const many = await timeSteps(large)
const steps = (Object.keys(few) as (keyof Steps)[])
  .map(step => {
    const times = `${median(many[step]).toFixed(0)} and ${median(few[step]).toFixed(0)} ms`
    return [
      `${step}, 5,000 cards against 50 (${times})`,
      ratio(many[step], few[step]),
      'at most 1.5',
    ] as const
  })
  .toSorted(([, one], [, other]) => Number(other) - Number(one))
// The one that suffers most stands for all.
for (const [place, step] of steps.entries()) (place ? detail : print)(...step)

await againstParsing(print, 'A new card', run => ({
  type: 'card_save',
  card: { title: `New ${run}`, column: 'doing' },
}))
await againstParsing(detail, 'A drop on top of Done', run => ({
  type: 'card_move',
  id: `card${4999 - run}`,
  column: 'done',
  beforeId: run ? `card${5000 - run}` : 'card1000',
}))

await allWrite(large.page, 'large')
await large.page.mouse.move(1250, 400)
print(
  'Frames kept while scrolling, eight agents writing',
  await framesWhile(() => large.page.mouse.wheel({ deltaY: 60 })),
  '95 %',
)
await large.page.mouse.down()
const sweep = (step: number) =>
  large.page.mouse.move(800 + 450 * Math.cos(step / 40), 400 + 200 * Math.sin(step / 9))
detail('Frames kept while dragging, eight agents writing', await framesWhile(sweep), '95 %')

await endEngine(large.engine)
model.end()
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

/** An app of its own for each, since the window holds every project's board. */
async function openBoard(id: keyof typeof BOARDS) {
  const project = { id, name: id, folder: join(folder, id) }
  const userData = join(folder, `${id}-data`)
  await hireWriters(project.folder)
  await writeFile(join(project.folder, '.halvo', 'board.json'), JSON.stringify({ cards: cards(BOARDS[id]) }))
  await mkdir(userData)
  await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))
  const engine = startEngine([`--user-data-dir=${userData}`], { ...model.env, APP_VIEW_DEFAULT: 'developer' })
  const page = await windowPage(userData, engine)
  await page.setViewport({ width: 1400, height: 800 })
  await page.evaluate((key, open) => localStorage.setItem(key, open), storageKey('lastProject'), id)
  await page.reload()
  await page.waitForSelector('body:not(:has(#intro)) textarea')
  return { engine, page }
}

/** A fifth are open, in Backlog and To do. Even the small board has more than its columns show at once. */
function cards(count: number): BoardCard[] {
  const text = 'The class page shows the wrong time to members who booked from another country. '.repeat(2)
  const sections = { problem: text, solution: text, doneWhen: text, files: ['src/classes.ts'] }
  const open = Math.max(count / 5, 30)
  return Array.from({ length: count }, (_, order) => {
    const column: BoardColumn = order >= open ? 'done' : order % 2 ? 'todo' : 'backlog'
    return {
      ...sections,
      id: `card${order}`,
      title: `Mend the timetable of class ${order}`,
      description: briefFrom(sections),
      column,
      order: column === 'done' ? order - open : Math.floor(order / 2),
      assignee: 'agent-2',
      noteIds: [],
      createdAt: order,
      updatedAt: (order * 7919) % count,
    }
  })
}

type Steps = Record<
  'Opening the board' | 'Opening a card' | 'A key in search' | "A drop at a column's end",
  number[]
>

async function timeSteps({ page }: Awaited<ReturnType<typeof openBoard>>): Promise<Steps> {
  const runs: (readonly number[])[] = []
  for (let run = 0; run < RUNS; run++) runs.push(await page.evaluate(stepThrough))
  const column = (place: number): number[] => runs.map(times => times[place] ?? NaN)
  return {
    'Opening the board': column(0),
    'Opening a card': column(1),
    'A key in search': column(2),
    "A drop at a column's end": column(3),
  }
}

/** In the page: each step's time, up to the paint that shows what it did. */
async function stepThrough(): Promise<readonly number[]> {
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)
  const clickOn = (text: string): void =>
    [...document.querySelectorAll<HTMLElement>('.sidebar button')]
      .find(row => row.textContent.includes(text))
      ?.click()
  const painted = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
  const time = async (step: () => void, isShown: () => unknown): Promise<number> => {
    await new Promise(resolve => setTimeout(resolve, 400))
    const started = performance.now()
    step()
    do await painted()
    while (!isShown())
    return performance.now() - started
  }
  const drag = (selector: string, type: string): void =>
    void find(selector)?.dispatchEvent(
      new DragEvent(type, { bubbles: true, dataTransfer: new DataTransfer() }),
    )

  clickOn('Agent 1')
  const board = await time(
    () => clickOn('Board'),
    () => find('.board-card'),
  )
  const card = await time(
    () => find('.board-card-title')?.click(),
    () => find('.card-detail'),
  )
  find('.card-detail-foot > :last-child')?.click()
  await painted()
  find('.board-search input')?.focus()
  const search = await time(
    () => document.execCommand('insertText', false, 't'),
    () => find('.board-results'),
  )
  find('.board-search input')?.blur()
  const moved = `[data-column=todo] [data-card=${find('[data-column=todo] .board-card')?.dataset.card}]`
  drag(moved, 'dragstart')
  const drop = await time(
    () => drag('[data-column=done]', 'drop'),
    () => !find(moved),
  )
  return [board, card, search, drop]
}

/** All the scripts, styles and layout that an action's event costs the window, against parsing the whole board once. */
async function againstParsing(
  say: typeof print,
  what: string,
  action: (run: number) => OfficeAction,
): Promise<void> {
  const { page } = large
  const [window, parsing] = [[] as number[], [] as number[]]
  for (let run = 0; run < RUNS; run++) {
    const before = await busyTime(page)
    await page.evaluate(
      sent =>
        new Promise<void>(resolve => {
          const stop = app.onEvent((_, heard) => {
            if (heard.type !== 'cards') return
            stop()
            resolve()
          })
          app.act('large', sent)
        }),
      action(run),
    )
    await wait(500)
    window.push((await busyTime(page)) - before)
    parsing.push(
      await page.evaluate(async () => {
        const { offices } = await app.getSnapshot({ only: 'large' })
        // Through bytes, as it comes: a text that was put together in the page is slower to read.
        const text = new TextDecoder().decode(
          new TextEncoder().encode(JSON.stringify(offices['large']?.board)),
        )
        const started = performance.now()
        JSON.parse(text)
        return performance.now() - started
      }),
    )
  }
  const times = `${median(window).toFixed(0)} and ${median(parsing).toFixed(0)} ms`
  say(`${what}, against parsing the board (${times})`, ratio(window, parsing), 'at most 2')
}

async function framesWhile(step: (count: number) => Promise<void>): Promise<string> {
  const watch = { isOver: false }
  const frames = timeFrames(large.page, 6000).finally(() => (watch.isOver = true))
  for (let count = 0; !watch.isOver; count++) await step(count)
  return withinAFrame(await frames)
}
