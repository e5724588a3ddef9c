/** People who write one note: each with a window, an engine and a connection of their own. */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { XmlText } from 'yjs'
import { align } from '../../../shared/basics/align'
import type { NoteCollabMessage } from '../../../shared/channels/editor'
import { mergeTexts, withHeard } from '../../../shared/documents/mergeTexts'
import { LiveNote, type SentText } from '../editor/noteCollab'
import { type Joined, NoteDraft } from './noteDraft'

/** Every window's id in a room is drawn from here too, so that a story always goes the same way. */
const dice = vi.hoisted(() => {
  // The library takes the time from this very function, also once the test's clock runs.
  const { Date: Clock } = globalThis
  // Kept before it is replaced. While the global `Date` is the real one the real time is given,
  // and once the fake timers put theirs in its place, the fake time. A library that took hold of
  // `Date.now` as it was loaded follows the test's clock this way.
  const { now } = Clock
  Clock.now = () => (Date === Clock ? now() : Date.now())
  const LARGEST = 2_147_483_647
  let state = 1
  // A multiplicative generator: 1 gives 48271, and so on. The modulus is a prime, so a seed that
  // isn't a multiple of it never leads to 0, where the row would stick.
  const draw = (): number => (state = (state * 48_271) % LARGEST)
  crypto.getRandomValues = bytes => {
    // Other kinds of array are handed back untouched.
    if (bytes instanceof Uint32Array) bytes.forEach((_, at) => (bytes[at] = draw()))
    return bytes
  }
  // `random` lies strictly between 0 and 1, so `Math.floor(random() * length)` is a valid index
  // into a list that isn't empty.
  return { start: (seed: number) => (state = seed), random: () => draw() / LARGEST }
})

/** How long each copy of a message takes, in milliseconds; none when it is lost. */
type Way = (message: NoteCollabMessage) => readonly number[]

/**
 * `at` is a version and no time: it goes up by one with each text the server takes.
 */
type Row = { readonly at: number; readonly text: string }

/**
 * `[0]` is one copy without delay, `[]` is a lost message, and `[120, 250]` one that comes twice.
 */
const AT_ONCE: Way = () => [0]
const SEEDS = [1, 2, 3, 4, 5, 6, 7, 8]

let way: Way
let server: Row
let people: Person[]

/** A note's file on one computer, which follows the team server as the engine has it. */
class Engine {
  /**
   * Whoever opens the note later starts with what the server has by then.
   */
  text = server.text
  isOnline = true
  isGone = false
  onChange = (): void => undefined
  private agreed = server
  /** What was written in a room that its window has left. */
  private heard: string | undefined

  /**
   * A three-way merge of the window's text with the engine's own, from `before` as their common
   * ground. For a text heard in a room, `withHeard` adapts that ground first, and the result is
   * kept in `heard` for the next merge with the server.
   */
  save(text: string, before: string, isHeard = false): void {
    this.change(mergeTexts(isHeard ? withHeard(before, text, this.text) : before, text, this.text))
    if (isHeard) this.heard = this.text
  }

  /** Another program or an agent writes it. */
  change(text: string): void {
    // Ends the echo: a merge that changes nothing tells nobody and sends nothing.
    if (text === this.text) return
    this.text = text
    this.onChange()
    void this.send()
  }

  async send(): Promise<void> {
    await pause(20)
    // Checked after the pause, so of several changes within 20 ms the first to get through sends
    // the latest text, and the others find nothing left to do.
    if (!this.isOnline || this.text === this.agreed.text) return
    // The server takes a text only from somebody who knows its latest version. With 1 agreed and
    // the server at 2, this merges version 2 first, and `hear` then sends the result as version 3.
    if (server.at !== this.agreed.at) return this.hear()
    server = { at: server.at + 1, text: this.text }
    this.agreed = server
    for (const { engine } of people) if (engine !== this) void pause(30).then(() => engine.hear())
  }

  hear(): void {
    // News that is no newer than what was agreed is dropped, so hearing it twice does no harm.
    if (!this.isOnline || server.at <= this.agreed.at) return
    const { text } = this.agreed
    // All that this engine had is on the server, so what was heard in a room needs no special care
    // any longer.
    if (text === this.text) this.heard = undefined
    const before = this.heard === undefined ? text : withHeard(text, this.heard, server.text)
    this.agreed = server
    this.change(mergeTexts(before, this.text, server.text))
    // Also needed when `change` did nothing: the merge may equal this engine's text while the
    // server still lacks part of it.
    void this.send()
  }
}

class Person {
  readonly engine = new Engine()
  readonly draft: NoteDraft
  /** What the window shows. */
  text = this.engine.text
  /** What the window gave back of a note that somebody took away. */
  lost: string | undefined
  note: LiveNote
  /** In milliseconds, until the editor of a room is there. */
  slowness = 5
  private joined: Joined | undefined
  /** Whoever has typed alone stays in the text, so that only a room shows what the others write. */
  private hasTyped = false
  /** The room's text, once the person writes in it. */
  private shared: XmlText | undefined

  constructor() {
    // Comes first, as messages and the server's news go to whoever is in this list.
    people.push(this)
    const { engine } = this
    this.draft = new NoteDraft({
      texts: { title: '', body: this.text },
      save: ({ body = '' }, before = '', isHeard) => engine.save(body, before, isHeard),
      read: async () => {
        // The answer is formed after the pause, so it has what was written meanwhile, or null if
        // the note went.
        await pause(2)
        return engine.isGone ? null : { title: '', body: engine.text }
      },
      show: ({ body }) => (this.text = body),
      tellLost: (_, written) => (this.lost = written),
      move: joined => {
        // The editor of a room takes a while to appear. If the draft has moved on by then, the two
        // no longer match and the late editor is dropped.
        this.joined = joined
        void pause(this.slowness).then(() => this.joined === joined && this.turnTo(joined))
      },
    })
    engine.onChange = () => void pause(10).then(() => this.draft.look())
    // The draft gets its local page before a room can be offered to it.
    this.turnTo(undefined)
    this.note = this.begin()
  }

  /** Adds a word behind another one. */
  type(word: string, behind: string): void {
    this.change(text => insert(text, word, behind))
  }

  /**
   * Going off ends the room, and coming back starts another `LiveNote` instead of reviving the old
   * one. Calling it with true while online also begins anew.
   */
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
    // In a room the words go into the shared text, and its observer passes them to the draft.
    // Outside one they go to the draft directly.
    if (this.shared) return rewrite(this.shared, how(this.shared.toJSON()))
    this.hasTyped = true
    this.draft.write({ body: how(this.text) })
  }

  private turnTo(joined: Joined | undefined): void {
    // From here on the old text's observer finds that it isn't the current one and stays silent,
    // though it is never removed.
    this.shared = undefined
    if (!joined) {
      const revise = async (change: (text: string) => string): Promise<boolean> => {
        this.text = change(this.text)
        return true
      }
      // Once the person has typed alone, `isInUse` remains true for the local page.
      return this.draft.turnTo({ text: () => this.text, revise, isInUse: () => this.hasTyped })
    }
    const { note } = this
    const fragment = note.doc.getXmlFragment('default')
    // Only a room that nobody has begun gets the saved text. In a room that has begun, seeding
    // again would bring a second copy of it.
    if (!note.isBegun()) {
      note.seed('note', joined.saved, () => fragment.insert(0, [new XmlText(joined.saved)]))
    }
    const shared = fragment.get(0) as XmlText
    this.shared = shared
    // The identity is checked at each event, so a text that was left can't overwrite the draft.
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

  /**
   * Starts a room, with the text of another one if given. The old note is destroyed and its room
   * withdrawn before the new one exists, and the caller stores what is returned.
   */
  private begin(text?: SentText): LiveNote {
    this.note?.destroy()
    this.draft.offer(undefined)
    const note = new LiveNote({
      user: { name: 'Ana', color: '#000' },
      send: message => {
        if (!this.engine.isOnline) return
        for (const other of people.filter(person => person !== this)) {
          for (const delay of way(message)) {
            // Whether the other is online counts on arrival as well as on sending, and the message
            // goes to whichever `LiveNote` they have by then.
            setTimeout(() => other.engine.isOnline && other.note.receive(message), delay)
          }
        }
      },
      onOther: elder => {
        // The room gives way to another one: this window starts over with the text handed to it.
        this.note = this.begin(elder)
      },
      text,
    })
    void note.ready.then(({ heardFromPeers }) => {
      // `ready` may settle after this note has been replaced; its room is then not offered.
      if (note === this.note)
        this.draft.offer({ collab: note, user: { name: '', color: '' }, heardFromPeers })
    })
    return note
  }
}

/**
 * Matches whole words and changes the first match only: `hot` behind `soup` turns `soup tea` into
 * `soup hot tea`. If the word isn't there, the text stays as it is.
 */
const insert = (text: string, word: string, behind: string): string =>
  text.replace(new RegExp(`(?<=^|\\s)${behind}(?=\\s|$)`), `${behind} ${word}`)

/** Word by word, so that what two do at the same moment is the least that each has to do. */
const rewrite = (shared: XmlText, text: string): void => {
  // Splits before each white space, so the pieces joined give the text again: `soup hot` becomes
  // `soup` and ` hot`.
  const [before, now] = [shared.toJSON(), text].map(words => words.split(/(?=\s)/))
  // One transaction, so observers and the other windows get one change instead of many half-done
  // ones.
  shared.doc?.transact(() => {
    let place = 0
    for (const { kind, thing } of align(before ?? [], now ?? [], word => word, 'add')) {
      if (kind === 'del') shared.delete(place, thing.length)
      else if (kind === 'add') shared.insert(place, thing)
      // The place moves past what is kept or added, but not past what is deleted, since the rest
      // has moved up. From `soup tea` to `soup hot tea`: `soup` is kept up to 4, ` hot` goes in at
      // 4, and the place is then 8.
      if (kind !== 'del') place += thing.length
    }
  })
}

/**
 * Runs on the fake clock, so it ends only while `pass` moves the time on.
 */
const pause = (ms: number): Promise<unknown> => new Promise(resolve => setTimeout(resolve, ms))

/** Lets time pass. Whatever a timer sets off is done before the next one. */
const pass = async (ms: number): Promise<void> => {
  const end = Date.now() + Math.floor(ms)
  // Does nothing itself, but makes sure that there is a timer at the end. Without one the clock
  // could stop short and the loop would never finish.
  setTimeout(() => undefined, ms)
  do {
    vi.advanceTimersToNextTimer()
    // `setImmediate` isn't faked, so this really waits and lets the promises run that the timer
    // set off.
    await new Promise(setImmediate)
  } while (Date.now() < end)
}

const open = (): Person => new Person()

/** What everybody has once all is said. A caret that moves tells the others how much there was to hear. */
const settled = async (): Promise<readonly string[]> => {
  // Messages come at once from here on. Three rounds, each with a new cursor value, give the
  // windows reason to speak again and 10 seconds to catch up.
  way = AT_ONCE
  for (const round of [1, 2, 3]) {
    for (const { note } of people) note.awareness.setLocalStateField('cursor', round)
    await pass(10_000)
  }
  // The server's text comes first, then each window's and its engine's. If all agree, a set of
  // them has one member.
  return [server.text, ...people.flatMap(({ text, engine }) => [text, engine.text])]
}

beforeEach(() => {
  // Only these are faked; `pass` needs the real `setImmediate`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  dice.start(1)
  way = AT_ONCE
  server = { at: 1, text: 'soup\n\nbread\n\ntea' }
  people = []
})
afterEach(() => {
  // Drafts end before their notes are destroyed, and the real clock comes back last.
  for (const { note, draft } of people) {
    draft.end()
    note.destroy()
  }
  vi.useRealTimers()
})

it('keeps what two type as they open the note', async () => {
  const [ana, ben] = [open(), open()]
  const words = { soup: 'with leeks and cream today'.split(' '), tea: 'or coffee at any time'.split(' ') }
  for (let at = 0; at < 5; at++) {
    // Each word goes behind the person's own previous one: `with` behind `soup`, then `leeks`
    // behind `with`.
    ana.type(words.soup[at] ?? '', words.soup[at - 1] ?? 'soup')
    ben.type(words.tea[at] ?? '', words.tea[at - 1] ?? 'tea')
    await pass(300)
  }
  const text = 'soup with leeks and cream today\n\nbread\n\ntea or coffee at any time'
  expect(new Set(await settled())).toEqual(new Set([text]))
})

it('lets one who joins have what is there, saved or not', async () => {
  const ana = open()
  await pass(1000)
  ana.type('hot', 'soup')
  // The server can't have `hot` yet, as an engine waits 20 ms before it sends, so Ben has to get
  // it later.
  const ben = open()
  await pass(100)
  expect(ben.text).toBe('soup hot\n\nbread\n\ntea')
  expect(ben.note.peers()).toHaveLength(1)
})

/**
 * What may happen on a busy computer as two open a note, the second a moment later. Nobody types afterwards, so no
 * later news helps.
 */
const STARTS = {
  'one text comes while the other is made ready': { later: 0, late: 900, slowness: 1500, comesBack: false },
  'the one whose text both have comes back to the room': { later: 50, late: 0, slowness: 5, comesBack: true },
}

it.each(Object.entries(STARTS))('brings two together when %s', async (_, start) => {
  way = () => [start.late]
  const ana = open()
  await pass(start.later)
  const ben = open()
  ben.slowness = start.slowness
  // Whatever `later` is, both type 190 ms after Ana opened the note.
  await pass(190 - start.later)
  ana.type('hot', 'soup')
  ben.type('green', 'tea')
  await pass(1000)
  if (start.comesBack) {
    ana.setOnline(false)
    ana.setOnline(true)
  }
  await pass(10_000)
  const text = 'soup hot\n\nbread\n\ntea green'
  expect(people.map(person => person.text)).toEqual([text, text])
})

it('has the words of one who types and closes the note once, while others write on', async () => {
  const [ana, ben] = [open(), open()]
  await pass(5000)
  ben.type('leek', 'soup')
  ben.type('thick', 'soup')
  await pass(250)
  // `thick` is Ben's word, so Ana writes behind something that she has heard from him, and closes
  // the note 150 ms later.
  ana.type('hot', 'thick')
  await pass(150)
  ana.draft.end()
  ana.note.destroy()
  await pass(10_000)
  const text = 'soup thick hot leek\n\nbread\n\ntea'
  expect([ana.engine.text, ben.engine.text, ben.text]).toEqual([text, text, text])
})

it.each(['in a room', 'alone'])('saves the words of one who writes on without a pause, %s', async where => {
  const ana = open()
  ana.setOnline(where !== 'alone')
  await pass(5000)
  for (let at = 0; at < 15; at++) {
    ana.type(`w${at}`, 'soup')
    await pass(200)
  }
  // `w8` is typed 1400 ms before the end, and no gap between words is longer than 200 ms. A save
  // that waits for a longer pause would fail here.
  expect(ana.engine.text).toContain('w8')
})

it('leaves nobody without the last words when one takes the note for herself', async () => {
  const [ana, ben] = [open(), open()]
  await pass(5000)
  ben.type('leek', 'soup')
  await pass(10)
  // Ana's window has the word before her engine does, which is the moment when taking over could
  // lose it.
  expect([ana.text, ana.engine.text]).toEqual(['soup leek\n\nbread\n\ntea', 'soup\n\nbread\n\ntea'])
  ana.draft.takeOver()
  ana.setOnline(false)
  ben.engine.isGone = true
  ben.draft.end()
  await pass(10_000)
  const text = 'soup leek\n\nbread\n\ntea'
  expect([ana.text, ana.engine.text, ben.lost]).toEqual([text, text, 'soup leek'])
})

it('has what another program wrote there once when two take it into their room at once', async () => {
  const [ana, ben] = [open(), open()]
  await pass(5000)
  // Room messages now take longer than the 14 seconds that follow, so each window gets the text
  // through its own engine. The two then meet with the same change made twice.
  way = () => [15_000]
  ana.engine.change('stew\n\nbread\n\nmilk\n\ntea')
  await pass(14_000)
  expect([ana.text, ben.text]).toEqual([ana.engine.text, ana.engine.text])
  const text = 'stew\n\nbread\n\nmilk\n\ntea'
  expect(new Set(await settled())).toEqual(new Set([text]))
})

it.each(['one', 'two', 'one left'])('goes back to an earlier text with %s in the room', async who => {
  const ana = open()
  const ben = who === 'one' ? ana : open()
  await pass(5000)
  ben.type('hot', 'soup')
  if (who === 'one left') {
    ben.draft.end()
    ben.note.destroy()
    // Ben is taken out of the list, so that nothing reaches him and his text isn't compared.
    people = [ana]
  }
  await pass(5000)
  const [first, second] = ['soup hot\n\nbread\n\ntea', 'stew\n\nbread\n\nmilk\n\ntea']
  // The same two texts in turn show that an earlier one is taken as a new change and not as
  // something already known.
  for (const text of [first, second, first, second, first]) {
    ana.engine.change(text)
    await pass(10_000)
    expect(new Set([server.text, ...people.map(person => person.text)])).toEqual(new Set([text]))
  }
})

it('has them once when another program writes on in what was saved', async () => {
  const [ana, ben] = [open(), open()]
  await pass(5000)
  ana.type('hot', 'soup')
  await pass(100)
  ana.draft.end()
  ana.note.destroy()
  ana.engine.change('soup daily hot\n\nbread\n\ntea')
  ben.type('leek', 'soup')
  await pass(10_000)
  const { text } = ben
  // Compared as sorted words, since the order may differ; a lost word or a doubled one still
  // shows.
  expect(text.split(/\s+/).toSorted()).toEqual(['bread', 'daily', 'hot', 'leek', 'soup', 'tea'])
  expect([ana.engine.text, ben.engine.text]).toEqual([text, text])
})

it.each([1, 4, 15])('has each word once when two write on and messages are seconds late (%d)', async seed => {
  dice.start(seed * 7919)
  const { random } = dice
  // A delay of up to 4 seconds for each message, so that later ones may overtake earlier ones.
  way = () => [random() * 4000]
  const both = [open(), open()]
  await pass(5000)
  const words = ['soup', 'bread', 'tea']
  for (let at = 10; at < 70; at++) {
    await pass(random() * 300)
    const person = both[Math.floor(random() * 2)] ?? expect.unreachable()
    const known = person.text.split(/\s+/)
    person.type(`w${at}`, known[Math.floor(random() * known.length)] ?? '')
    words.push(`w${at}`)
  }
  const [text = '', ...others] = await settled()
  expect(others).toEqual(others.map(() => text))
  expect(text.split(/\s+/).toSorted()).toEqual(words.toSorted())
})

/** What happens while people write. */
const TIMES = {
  'messages are late and come twice': { isLate: true, lost: 0, cuts: 0, quiet: 0 },
  'connections come and go': { isLate: false, lost: 0, cuts: 0.1, quiet: 5000 },
  'they go in the middle of a word, and messages with them': { isLate: true, lost: 0.1, cuts: 0.1, quiet: 0 },
}

// Three kinds of trouble with eight seeds each give 24 stories.
it.each(Object.entries(TIMES).flatMap(([when, time]) => SEEDS.map(seed => [when, seed, time] as const)))(
  'has all that several write when %s (%d)',
  async (_, seed, { isLate, lost, cuts, quiet }) => {
    dice.start(seed * 7919)
    const { random } = dice
    const one = <Thing>(things: readonly Thing[]) => things[Math.floor(random() * things.length)]
    // None with the chance `lost`, otherwise one or two: a draw of 0.7 gives 1 + 1.
    const copies = (): number => (random() < lost ? 0 : 1 + Math.floor(random() * 2))
    if (isLate) way = () => Array.from({ length: copies() }, () => random() * 300)
    open()
    const words = ['soup', 'bread', 'tea']
    for (let at = 10; at < 50; at++) {
      if (people.length < 3 && random() < 0.2) open()
      await pass(random() * (random() < 0.5 ? 200 : 2000))
      const person = one(people) ?? expect.unreachable()
      if (random() < cuts) {
        // Where `quiet` is set, the words have time to reach everybody before the connection
        // changes.
        await pass(quiet)
        person.setOnline(!person.engine.isOnline)
      }
      const word = `w${at}`
      const { engine, text } = person
      // About one word in ten is written into the file by another program, past the window.
      if (random() < 0.1) engine.change(insert(engine.text, word, one(engine.text.split(/\s+/)) ?? ''))
      else person.type(word, one(text.split(/\s+/)) ?? '')
      words.push(word)
    }
    // All have to be online again before the texts can become the same.
    for (const person of people) if (!person.engine.isOnline) person.setOnline(true)
    const [text = '', ...others] = await settled()
    expect(others).toEqual(others.map(() => text))
    const found = text.split(/\s+/)
    // What only some have heard as the connection goes may be there twice, but never goes.
    expect((lost ? [...new Set(found)] : found).toSorted()).toEqual(words.toSorted())
  },
)
