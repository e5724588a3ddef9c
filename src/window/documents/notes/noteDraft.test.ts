/** People who write one note: each with a window, an engine and a connection of their own. */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { XmlText } from 'yjs'
import { align } from '../../../shared/basics/align'
import type { NoteCollabMessage } from '../../../shared/channels/editor'
import { mergeTexts } from '../../../shared/documents/mergeTexts'
import { LiveNote, type SentText } from '../editor/noteCollab'
import { type Joined, NoteDraft } from './noteDraft'

/** How long each copy of a message takes, in milliseconds; none when it is lost. */
type Way = (message: NoteCollabMessage) => readonly number[]

type Row = { readonly at: number; readonly text: string }

const AT_ONCE: Way = () => [0]

let way: Way
let server: Row
let people: Person[]

/** A note's file on one computer, which follows the team server as the engine has it. */
class Engine {
  text = server.text
  isOnline = true
  onChange = (): void => undefined
  private agreed = server

  save(text: string, before: string): void {
    this.change(mergeTexts(before, text, this.text))
  }

  /** Another program or an agent writes it. */
  change(text: string): void {
    if (text === this.text) return
    this.text = text
    this.onChange()
    void this.send()
  }

  async send(): Promise<void> {
    await pause(20)
    if (!this.isOnline || this.text === this.agreed.text) return
    if (server.at !== this.agreed.at) return this.hear()
    server = { at: server.at + 1, text: this.text }
    this.agreed = server
    for (const { engine } of people) if (engine !== this) void pause(30).then(() => engine.hear())
  }

  hear(): void {
    if (!this.isOnline || server.at <= this.agreed.at) return
    const { text } = this.agreed
    this.agreed = server
    this.change(mergeTexts(text, this.text, server.text))
    void this.send()
  }
}

class Person {
  readonly engine = new Engine()
  readonly draft: NoteDraft
  /** What the window shows. */
  text = this.engine.text
  note: LiveNote
  private joined: Joined | undefined
  /** The room's text, once the person writes in it. */
  private shared: XmlText | undefined

  constructor() {
    people.push(this)
    const { engine } = this
    this.draft = new NoteDraft({
      texts: { title: '', body: this.text },
      save: ({ body = '' }, before = '') => engine.save(body, before),
      read: async () => {
        await pause(2)
        return { title: '', body: engine.text }
      },
      show: ({ body }) => (this.text = body),
      move: joined => {
        this.joined = joined
        void pause(5).then(() => this.joined === joined && this.turnTo(joined))
      },
    })
    engine.onChange = () => void pause(10).then(() => this.draft.hear())
    this.turnTo(undefined)
    this.note = this.begin()
  }

  /** Adds a word behind another one. */
  type(word: string, behind: string): void {
    this.change(text => text.replace(new RegExp(`(?<=^|\\s)${behind}(?=\\s|$)`), `${behind} ${word}`))
  }

  setOnline(isOnline: boolean): void {
    this.engine.isOnline = isOnline
    this.draft.offer(undefined)
    this.note.destroy()
    if (!isOnline) return
    this.note = this.begin()
    this.engine.hear()
    void this.engine.send()
  }

  private change(how: (text: string) => string): void {
    if (this.shared) return rewrite(this.shared, how(this.shared.toJSON()))
    this.draft.write({ body: how(this.text) })
  }

  private turnTo(joined: Joined | undefined): void {
    this.shared = undefined
    if (!joined) {
      const revise = async (change: (text: string) => string): Promise<boolean> => {
        this.text = change(this.text)
        return true
      }
      return this.draft.turnTo({ text: () => this.text, revise, isInUse: () => false })
    }
    const { note } = this
    const fragment = note.doc.getXmlFragment('default')
    if (!note.isBegun()) {
      note.seed('note', joined.saved, () => fragment.insert(0, [new XmlText(joined.saved)]))
    }
    const shared = fragment.get(0) as XmlText
    this.shared = shared
    shared.observe(() => this.shared === shared && this.draft.write({ body: shared.toJSON() }))
    this.draft.turnTo({
      text: () => shared.toJSON(),
      revise: async change => {
        rewrite(shared, change(shared.toJSON()))
        return true
      },
      isInUse: () => false,
    })
  }

  private begin(text?: SentText): LiveNote {
    this.note?.destroy()
    this.draft.offer(undefined)
    const note = new LiveNote({
      user: { name: 'Ana', color: '#000' },
      send: message => {
        if (!this.engine.isOnline) return
        for (const other of people.filter(person => person !== this)) {
          for (const delay of way(message)) {
            setTimeout(() => other.engine.isOnline && other.note.receive(message), delay)
          }
        }
      },
      onElder: elder => {
        this.note = this.begin(elder)
      },
      text,
    })
    void note.ready.then(({ heardFromPeers }) => {
      if (note === this.note) this.draft.offer({ collab: note, user: { name: '', color: '' }, heardFromPeers })
    })
    return note
  }
}

/** Word by word, so that what two do at the same moment is the least that each has to do. */
const rewrite = (shared: XmlText, text: string): void => {
  const [before, now] = [shared.toJSON(), text].map(words => words.split(/(?=\s)/))
  shared.doc?.transact(() => {
    let place = 0
    for (const { kind, thing } of align(before ?? [], now ?? [], word => word, 'add')) {
      if (kind === 'del') shared.delete(place, thing.length)
      else if (kind === 'add') shared.insert(place, thing)
      if (kind !== 'del') place += thing.length
    }
  })
}

const pause = (ms: number): Promise<unknown> => new Promise(resolve => setTimeout(resolve, ms))

const pass = (ms: number): Promise<unknown> => vi.advanceTimersByTimeAsync(ms)

const open = (): Person => new Person()

/** What everybody has once all is said. A caret that moves tells the others how much there was to hear. */
const settled = async (): Promise<readonly string[]> => {
  way = AT_ONCE
  for (const round of [1, 2, 3]) {
    for (const { note } of people) note.awareness.setLocalStateField('cursor', round)
    await pass(10_000)
  }
  return [server.text, ...people.flatMap(({ text, engine }) => [text, engine.text])]
}

beforeEach(() => {
  vi.useFakeTimers()
  way = AT_ONCE
  server = { at: 1, text: 'soup\n\nbread\n\ntea' }
  people = []
})
afterEach(() => {
  for (const { note, draft } of people) {
    draft.end()
    note.destroy()
  }
  vi.useRealTimers()
})

it('keeps what two type as they open the note', async () => {
  const [ana, ben] = [open(), open()]
  for (const [at, letters] of ['w', 'i', 't', 'h'].entries()) {
    ana.type(`a${letters}`, at ? `a${'with'[at - 1]}` : 'soup')
    ben.type(`b${letters}`, at ? `b${'with'[at - 1]}` : 'tea')
    await pass(400)
  }
  expect(new Set(await settled())).toEqual(new Set(['soup aw ai at ah\n\nbread\n\ntea bw bi bt bh']))
})

it.each(Array.from({ length: 60 }, (_, seed) => seed + 1))(
  'has each word once, whatever becomes of messages and connections (%d)',
  async seed => {
    let state = seed * 7919
    const random = (): number => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647
    const one = <Thing>(things: readonly Thing[]): Thing => things[Math.floor(random() * things.length)] as Thing
    if (seed % 2) way = () => Array.from({ length: Math.floor(random() * 10) ? 1 : 2 * Math.floor(random() * 2) }, () => random() * 300)
    open()
    const words = ['soup', 'bread', 'tea']
    for (let at = 0; at < 40; at++) {
      if (people.length < 3 && random() < 0.2) open()
      await pass(random() * (random() < 0.5 ? 200 : 2000))
      const person = one(people)
      if (!(seed % 2) && random() < 0.1) {
        await pass(1500)
        person.setOnline(!person.engine.isOnline)
      }
      const word = `w${at}`
      const behind = one(person.text.split(/\s+/))
      if (random() < 0.1) {
        person.engine.change(person.engine.text.replace(/^\S+/, first => `${first} ${word}`))
      } else {
        person.type(word, behind)
      }
      words.push(word)
    }
    for (const person of people) if (!person.engine.isOnline) person.setOnline(true)
    const [text = '', ...others] = await settled()
    expect(others).toEqual(others.map(() => text))
    expect(text.split(/\s+/).toSorted()).toEqual(words.toSorted())
  },
)
