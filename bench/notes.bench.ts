/** A key in a long note, against the same editor that writes no Markdown; and a save among many documents. */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { writeNote } from '../src/main/files/project/noteFiles'
import type { Note } from '../src/shared/documents/notes'
import { storageKey } from '../src/window/app/state/local'
import { endEngine } from '../test/kit/engine'
import { startEngine, windowPage } from './app'
import { detail, print, ratio } from './ratio'
import { busyTime } from './windowTime'

const RUNS = 30
/**
 * A sample covers all 17 characters. Both ways type the same text, so their ratio needs no
 * division by the number of keys.
 */
const KEYS = 'words that go on '
/**
 * Each name serves as the project's id, its folder and, for the last two, the key in `saves`. The
 * number is how many documents it has besides the note `pad`.
 */
const DOCUMENTS = { Keys: 0, Few: 5, Many: 500 }

const WORDS = 'What is to be told here is told at some length, as agents do. '.repeat(4)
const PARAGRAPH = `## Part

${WORDS}It is **certain**, see [the plan](docs/plan.md).

- ${WORDS}
- two

`

const root = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const userData = join(root, 'data')
await mkdir(userData)
const projects = Object.entries(DOCUMENTS).map(([name, count]) => ({
  id: name,
  name,
  folder: join(root, name),
  count,
}))
for (const { folder, count } of projects) {
  await mkdir(join(folder, '.halvo', 'agents'), { recursive: true })
  await writeFile(
    join(folder, '.halvo', 'agents', 'lead.md'),
    '---\nname: Lead\norchestrator: true\n---\nLead.\n',
  )
  // Only `Keys`, with no other documents, gets the long note. In the other two the note has 200
  // characters, so that a save there depends on how many documents surround it and not on its own
  // length.
  writeNote(folder, note('pad', 'Pad', count ? 200 : 80_000, { individual: true }))
  for (let at = 0; at < count; at++)
    writeNote(folder, note(`d${at}`, `Report ${at}`, 20_000, { ownerId: 'lead' }))
}
await writeFile(
  join(userData, 'projects.json'),
  JSON.stringify(projects.map(({ id, name, folder }) => ({ id, name, folder }))),
)

/**
 * The projects and `projects.json` are on disk before the engine starts.
 */
const engine = startEngine([`--user-data-dir=${userData}`], { APP_VIEW_DEFAULT: 'developer' })
const page = await windowPage(userData, engine)
const show = async (project: string): Promise<void> => {
  // The function runs in the page, where this module's names don't exist, so the storage keys are
  // passed in. The reload below then starts the page with the wanted project and its notes.
  await page.evaluate(
    (last, places, id) => {
      localStorage.setItem(last, id)
      localStorage.setItem(places, JSON.stringify({ [id]: 'notes' }))
    },
    storageKey('lastProject'),
    storageKey('views'),
    project,
  )
  await page.reload()
  // Of a long note, the beginning shows before it can be written in.
  await page.waitForSelector('.prose[contenteditable=true] p')
}

await show('Keys')
await page.click('.prose p')
const keys = { writing: [] as number[], silent: [] as number[] }
for (let run = 0; run < RUNS; run++) {
  // The order swaps with each run: silent first in run 0, writing first in run 1. The note grows
  // with each typing, and this keeps the growth from favouring one way.
  for (const way of run % 2 ? (['writing', 'silent'] as const) : (['silent', 'writing'] as const)) {
    // Switched before the first reading, so that the switch isn't counted as typing.
    await page.evaluate(hearChanges, way === 'writing')
    const before = await busyTime(page)
    await page.keyboard.type(KEYS)
    keys[way].push((await busyTime(page)) - before)
  }
}
print(
  'A key in a note of 80 KB, against one that isn’t written',
  ratio(keys.writing, keys.silent),
  'at most 2',
)

const saves = { Few: [] as number[], Many: [] as number[] }
// The number in the title rises with each run, so the title from the run before can't pass for the
// new one: `Few 9` doesn't contain `Few 10`.
for (const project of ['Few', 'Many'] as const) {
  await show(project)
  for (let run = 0; run < RUNS; run++)
    saves[project].push(await page.evaluate(saveTitle, project, `${project} ${run}`))
}
detail('A save with 500 documents, against 5', ratio(saves.Many, saves.Few), 'at most 1.5')
await endEngine(engine)
await rm(root, { recursive: true, force: true, maxRetries: 10 })

/**
 * Repeats the paragraph until it is at least `length` characters, then cuts it to exactly that, if
 * need be in the middle of a word. As a function declaration it can be called further up, but
 * `PARAGRAPH` must be set by then.
 */
function note(id: string, title: string, length: number, rest: Partial<Note>): Note {
  const body = PARAGRAPH.repeat(Math.ceil(length / PARAGRAPH.length)).slice(0, length)
  return { id, title, body, cardIds: [], createdAt: 1, updatedAt: 1, ...rest }
}

type Heard = { callbacks: Record<string, unknown[]>; kept?: unknown[] }

/** Lets the note's editor tell of its changes, or keeps it from that. */
function hearChanges(hears: boolean): void {
  const { editor } = document.querySelector('.prose') as Element & { editor: Heard }
  // Only the first call stores the listeners. Later ones may find the emptied list in
  // `callbacks.update`, and storing that would lose the real listeners for good.
  editor.kept ??= editor.callbacks.update ?? []
  editor.callbacks.update = hears ? editor.kept : []
}

/** From the save to the frame that shows it in the list. */
async function saveTitle(project: string, title: string): Promise<number> {
  // Reads the first row alone, so the saved note has to be at the top of the list for the wait to
  // end. Like the rest of this function it runs in the page and can use only its arguments and the
  // page's globals.
  const isShown = (): boolean => document.querySelector('.doc-row')?.textContent.includes(title) === true
  const started = performance.now()
  app.act(project, { type: 'note_save', note: { id: 'pad', title } })
  while (!isShown()) await new Promise(requestAnimationFrame)
  return performance.now() - started
}
