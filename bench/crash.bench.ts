/**
 * What a kill loses: an office is killed at a random moment in a storm of edits and messages, opened again, and
 * compared with the journal of what it had been told.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { rename, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { openOffice } from './office'
import { detail, print, thorough } from './ratio'

const KILLS = thorough(300, 50)
const LONGEST_RUN_MS = 1000

/** A card that was changed waits this long to be written. */
const WAIT_MS = 100

/**
 * Then it takes the disk a moment, and a busy one takes longer. So the office's process also saves a file in the
 * plainest way, again and again: an edit of a card counts as lost when this many such saves were begun and done after it.
 */
const PLAIN_SAVES = 2

/** What was written when, as the text of a card, a note or a message; or what an office found when it opened. */
type Entry =
  | { readonly wrote: string; readonly at: number }
  /** When a plain save began that is done. */
  | { readonly saved: number }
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
  void savePlainly()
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

async function savePlainly(): Promise<void> {
  const file = join(folder, 'plain')
  for (;;) {
    const saved = Date.now()
    await wait(WAIT_MS)
    await writeFile(`${file}.tmp`, 'a'.repeat(10_000), { flush: true })
    await rename(`${file}.tmp`, file)
    note({ saved })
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
  const missing = editsMissing(entries)
  const past = missing.filter(({ what, saves }) => !what.startsWith('card') || saves >= PLAIN_SAVES)
  const damaged = [join(folder, 'data'), join(project, '.halvo'), join(project, '.halvo', 'notes')]
    .flatMap(each => readdirSync(each))
    .filter(name => /damaged|backup/.test(name))
  const written = entries.filter(entry => 'wrote' in entry).length
  const lost = past.length + damaged.length
  print(`Edits lost and files damaged in ${KILLS} kills`, String(lost), 'none')
  detail('Edits and messages that were written meanwhile', String(written), '')
  detail(
    'Oldest edit of a card that came too late to be saved',
    `${Math.max(0, ...missing.map(({ age }) => age))} ms`,
    `less than ${PLAIN_SAVES} plain saves`,
  )
  detail('Files found damaged', String(damaged.length), 'none')
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
}

type Missing = { readonly what: string; readonly age: number; readonly saves: number }

/** The changes that the next office no longer found: how old each was at the kill, and the plain saves since. */
function editsMissing(entries: readonly Entry[]): readonly Missing[] {
  let written: { readonly what: string; readonly at: number }[] = []
  let saved: number[] = []
  let killed: number[] = []
  return entries.flatMap(entry => {
    if ('killed' in entry) killed.push(entry.killed)
    if ('saved' in entry) saved.push(entry.saved)
    if ('wrote' in entry) written.push({ what: entry.wrote, at: entry.at })
    if (!('found' in entry)) return []
    const missing = written
      .filter(({ what, at }) => at > (entry.found[what] ?? 0))
      .map(({ what, at }) => ({
        what,
        // An edit may still come after the moment that was noted for the kill.
        age: (killed.find(kill => kill >= at) ?? at) - at,
        saves: saved.filter(begun => begun >= at).length,
      }))
    written = []
    saved = []
    killed = []
    return missing
  })
}
