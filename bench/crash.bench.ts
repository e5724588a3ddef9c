/**
 * What a kill loses: an office is killed at a random moment in a storm of edits and messages, opened again, and
 * compared with the journal of what it had been told.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { openOffice } from './office'
import { detail, print, thorough } from './ratio'

const KILLS = thorough(300, 50)
const LONGEST_RUN_MS = 500

/** Cards wait this long to be written, and then it takes the disk a moment. */
const ALLOWED_MS = 100 + 100

/** What was written when, as the text of a card, a note or a message; or what an office found when it opened. */
type Entry =
  | { readonly wrote: string; readonly at: number }
  | { readonly found: Readonly<Record<string, number>> }
  | { readonly killed: number }

const [, program = '', task, folder = mkdtempSync(join(tmpdir(), 'halvo-bench-'))] = process.argv
const project = join(folder, 'project')
const journal = join(folder, 'journal.jsonl')
const note = (entry: Entry): void => appendFileSync(journal, `${JSON.stringify(entry)}\n`)

if (task === 'storm') await storm()
else await killAgainAndAgain()

async function storm(): Promise<void> {
  const office = openOffice(project, join(folder, 'data'))
  const said = office
    .chatOf('lead')
    .list.flatMap(message => (message.kind === 'user' ? Number(message.text) : []))
  note({
    found: {
      message: said.at(-1) ?? 0,
      ...Object.fromEntries(office.board.list.map(({ id, title }) => [`card ${id}`, Number(title)])),
      ...Object.fromEntries(office.notes.map(({ id, body }) => [`note ${id}`, Number(body)])),
    },
  })
  console.log('open')
  for (let turn = 0; ; turn++) {
    const at = Date.now()
    const id = String(Math.floor(Math.random() * 30))
    if (turn % 3) office.saveCard({ id, title: String(at) })
    else if (turn % 2) office.saveNote({ id, body: String(at) })
    else office.addMessage('lead', { kind: 'user', text: String(at) })
    note({ wrote: turn % 3 ? `card ${id}` : turn % 2 ? `note ${id}` : 'message', at })
    await wait(Math.random() * 10)
  }
}

async function killAgainAndAgain(): Promise<void> {
  mkdirSync(project)
  for (let kill = 0; kill <= KILLS; kill++) {
    const office = spawn(process.execPath, [program, 'storm', folder], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const end = once(office, 'exit')
    // Some kills come while the project opens. The last office only shows what the one before it left.
    if (kill % 4 || kill === KILLS) await once(office.stdout, 'data')
    await wait(Math.random() * LONGEST_RUN_MS)
    const killed = Date.now()
    office.kill('SIGKILL')
    await end
    note({ killed })
  }
  const entries = readFileSync(journal, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line): Entry => JSON.parse(line))
  const ages = agesOfLost(entries)
  const past = ages.filter(({ what, age }) => age > (what.startsWith('card') ? ALLOWED_MS : 0))
  const damaged = [join(folder, 'data'), join(project, '.halvo'), join(project, '.halvo', 'notes')]
    .flatMap(each => readdirSync(each))
    .filter(name => /damaged|backup/.test(name))
  const written = entries.filter(entry => 'wrote' in entry).length
  const lost = past.length + damaged.length
  print(`Edits lost and files damaged in ${KILLS} kills`, String(lost), 'none')
  detail('Edits and messages that were written meanwhile', String(written), '')
  detail(
    'Oldest card edit that a kill lost',
    `${Math.max(0, ...ages.map(({ age }) => age))} ms`,
    `${ALLOWED_MS} ms`,
  )
  detail('Files found damaged', String(damaged.length), 'none')
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
}

/** How old each change was at the kill after it that the next office no longer found. */
function agesOfLost(entries: readonly Entry[]): readonly { readonly what: string; readonly age: number }[] {
  let written: { readonly what: string; readonly at: number }[] = []
  let killed: number[] = []
  return entries.flatMap(entry => {
    if ('killed' in entry) killed.push(entry.killed)
    if ('wrote' in entry) written.push({ what: entry.wrote, at: entry.at })
    if (!('found' in entry)) return []
    const lost = written
      .filter(({ what, at }) => at > (entry.found[what] ?? 0))
      .map(({ what, at }) => ({ what, age: (killed.find(kill => kill >= at) ?? NaN) - at }))
    written = []
    killed = []
    return lost
  })
}
