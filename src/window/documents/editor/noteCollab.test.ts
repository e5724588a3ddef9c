import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { XmlText } from 'yjs'
import type { NoteCollabMessage } from '../../../shared/channels/editor'
import { mergeTexts } from '../../../shared/documents/mergeTexts'
import { LiveNote, seedClientId, type SentText } from './noteCollab'

/** How long each copy of a message takes, in milliseconds; none when it is lost. */
type Way = (message: NoteCollabMessage) => readonly number[]

const AT_ONCE: Way = () => [0]

let way: Way
let room: Member[]

/** A window that shows the note, and does with its text what the editor does. */
class Member {
  /** The note as this window would save it. */
  text: string
  note: LiveNote
  private old: string
  private isIn = false

  constructor(saved: string) {
    this.text = saved
    this.old = saved
    room.push(this)
    this.note = this.begin()
  }

  type(word: string): void {
    if (this.isIn) this.shared.insert(this.shared.length, ` ${word}`)
    else this.text += ` ${word}`
  }

  private begin(text?: SentText): LiveNote {
    this.isIn = false
    const note = new LiveNote({
      user: { name: 'Ana', color: '#000' },
      send: message => {
        for (const other of room.filter(member => member !== this)) {
          for (const delay of way(message)) setTimeout(() => other.note.receive(message), delay)
        }
      },
      onElder: elder => {
        this.note.destroy()
        this.note = this.begin(elder)
      },
      text,
    })
    void note.ready.then(() => note === this.note && this.enter())
    return note
  }

  private enter(): void {
    const fragment = this.note.doc.getXmlFragment('default')
    const isMine = !fragment.length
    if (isMine) this.note.seed('note', this.text, () => fragment.insert(0, [new XmlText(this.text)]))
    const theirs = this.shared.toJSON()
    const merged = mergeTexts(this.old, this.text, theirs)
    if (!isMine) this.old = theirs
    if (merged !== theirs) {
      let same = 0
      while (merged[same] === theirs[same] && same < theirs.length) same++
      this.shared.delete(same, theirs.length - same)
      this.shared.insert(same, merged.slice(same))
    }
    this.text = merged
    this.shared.observe(() => {
      this.text = this.shared.toJSON()
    })
    this.isIn = true
  }

  private get shared(): XmlText {
    return this.note.doc.getXmlFragment('default').get(0) as XmlText
  }
}

const open = (saved: string): Member => new Member(saved)

const pass = (ms: number): Promise<unknown> => vi.advanceTimersByTimeAsync(ms)

/** What everybody has once all is said. A caret that moves tells the others how much there was to hear. */
const settled = async (): Promise<readonly string[]> => {
  way = AT_ONCE
  for (const round of [1, 2, 3]) {
    for (const { note } of room) note.awareness.setLocalStateField('cursor', round)
    await pass(5000)
  }
  return room.map(({ text }) => text)
}

beforeEach(() => {
  vi.useFakeTimers()
  way = AT_ONCE
  room = []
})
afterEach(() => {
  for (const { note } of room) note.destroy()
  vi.useRealTimers()
})

it('has the text once when two open the note at the same moment', async () => {
  const [ana, ben] = [open('Soup'), open('Soup')]
  ana.type('and')
  await pass(1000)
  ben.type('bread')
  expect(await settled()).toEqual(Array(2).fill('Soup and bread'))
})

it('lets one who joins have what is there, without a wait', async () => {
  const ana = open('Soup')
  await pass(1000)
  ana.type('and')
  const ben = open('Soup')
  await pass(1)
  expect(ben.text).toBe('Soup and')
  expect(ben.note.peers()).toHaveLength(1)
  ana.note.destroy()
  expect(await settled()).toContain('Soup and')
  expect(ben.note.peers()).toEqual([])
})

it('never mixes a text with one that began later', async () => {
  const ana = open('Soup')
  await pass(1000)
  ana.type('of the day')
  way = () => [2000]
  const ben = open('Soup of the day')
  await pass(1000)
  ben.type('today')
  ana.type('tomorrow')
  await pass(10_000)
  expect(await settled()).toEqual(Array(2).fill('Soup of the day tomorrow today'))
})

it('misses a change that was lost, be it the last', async () => {
  const [ana, ben] = [open('Soup'), open('Soup')]
  await pass(1000)
  way = ({ k }) => (k === 'u' ? [] : [0])
  ana.type('lost')
  ben.type('too')
  expect((await settled()).toSorted()).toEqual(Array(2).fill(ana.text))
  expect(ana.text.split(' ').toSorted()).toEqual(['Soup', 'lost', 'too'])
})

it.each(Array.from({ length: 20 }, (_, seed) => seed + 1))(
  'has one text with every word after messages were lost, doubled and late (%d)',
  async seed => {
    let state = seed
    const random = (): number => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647
    way = () => Array.from({ length: Math.floor(random() * 3) }, () => random() * 3000)
    const words = ['Soup']
    while (words.length < 30) {
      if (room.length < 3 && random() < 0.3) open('Soup')
      await pass(random() * 1500)
      const someone = room[Math.floor(random() * room.length)]
      if (!someone) continue
      someone.type(`w${words.length}`)
      words.push(`w${words.length}`)
    }
    const [text = '', ...others] = await settled()
    expect(others).toEqual(others.map(() => text))
    expect([...new Set(text.split(' '))].toSorted()).toEqual(words.toSorted())
    expect(text.match(/Soup/g)).toHaveLength(1)
  },
)

it('seeds by the text', () => {
  expect(seedClientId('abc', 'x')).toBe(1_552_651_761)
  expect(seedClientId('a', '😀')).toBe(seedClientId('a', '😁'))
})
