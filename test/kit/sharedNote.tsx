/** Three people's editors of one note, side by side on a page. `sharedNote.test.ts` brings it there. */
import { createRoot } from 'react-dom/client'
import { Awareness, applyAwarenessUpdate, encodeAwarenessUpdate } from 'y-protocols/awareness'
import { applyUpdate, Doc, encodeStateAsUpdate } from 'yjs'
import { SharedRichText } from '../../src/window/documents/editor/SharedRichText'
import type { NoteCollab, Presence } from '../../src/window/documents/editor/liveRoom'
import type { Page } from '../../src/window/documents/editor/page'
import { parseMarkdown } from '../../src/window/markdown/parse'

type Person = { readonly doc: Doc; readonly awareness: Awareness }

/**
 * Besides listing who is connected, this array is the origin passed with each update that is
 * applied for somebody else. The listeners in `join` compare against it by identity, so it must
 * stay the same object.
 */
const room: Person[] = []

/** What one window does reaches the others at once, and a newcomer gets all there is. */
const join = (doc: Doc, awareness: Awareness): void => {
  // Documents are merged both ways, so each side ends with the union of both. The newcomer is
  // pushed only after this loop and so never meets itself here.
  for (const other of room) {
    applyUpdate(doc, encodeStateAsUpdate(other.doc), room)
    applyUpdate(other.doc, encodeStateAsUpdate(doc), room)
    applyAwarenessUpdate(awareness, encodeAwarenessUpdate(other.awareness, [other.doc.clientID]), room)
  }
  room.push({ doc, awareness })
  const others = (): readonly Person[] => room.filter(other => other.doc !== doc)
  doc.on('update', (update: Uint8Array, from: unknown) => {
    // An update that came from the room isn't sent on. Without this check two documents would hand
    // changes back and forth.
    if (from !== room) for (const other of others()) applyUpdate(other.doc, update, room)
  })
  awareness.on('update', (_: unknown, from: unknown) => {
    if (from === room) return
    // Only this person's own state is encoded, not what the awareness holds about others.
    const update = encodeAwarenessUpdate(awareness, [doc.clientID])
    for (const other of others()) applyAwarenessUpdate(other.awareness, update, room)
  })
}

const SEEDER = 7

const collabOf = (doc: Doc, awareness: Awareness): NoteCollab => ({
  doc,
  awareness,
  provider: { awareness },
  // Seeding runs under one fixed client id. Two people who each seed the same note alone then
  // create items with the same ids, from client 7 and clock 0 on, and a later merge takes them for
  // one text instead of doubling it. `write` has to finish synchronously, because the own id
  // returns right after it and later typing must not share ids.
  seed: (_noteId, _markdown, write) => {
    const own = doc.clientID
    doc.clientID = SEEDER
    write()
    doc.clientID = own
  },
  isBegun: () => doc.getXmlFragment('default').length > 0,
  holds: () => true,
  tookIn: () => undefined,
  isSaved: () => true,
  keepOwn: () => undefined,
  partingText: () => undefined,
  enter: () => undefined,
  hearAll: async () => undefined,
  place: () => 0,
  takeTurn: () => undefined,
  peers: () =>
    [...awareness.getStates()].flatMap(([id, { user }]) => (id === doc.clientID ? [] : (user as Presence))),
})

export type SharedNotePage = {
  /** Opens the note for one more person, who knows of the others only when they are told. */
  readonly open: (name: string, value: string, heardFromPeers: boolean) => void
  /** Lets two who began alone find each other. */
  readonly connect: (names: readonly string[]) => void
  /** Has a person's editor show another text, which comes from outside. */
  readonly revise: (name: string, text: string) => Promise<boolean> | undefined
  /** What each person's editor handed out last. */
  readonly markdown: Record<string, string>
}

const people = new Map<string, Person & { page?: Page | undefined }>()
const markdown: Record<string, string> = {}

const page: SharedNotePage = {
  markdown,
  open: (name, value, heardFromPeers) => {
    const doc = new Doc()
    const awareness = new Awareness(doc)
    // Joining comes before rendering, so the editor starts on a document that already holds the
    // others' text.
    if (heardFromPeers) join(doc, awareness)
    const place = document.body.appendChild(document.createElement('section'))
    place.id = name
    const root = createRoot(place)
    const live = {
      collab: collabOf(doc, awareness),
      user: { name, color: '#2b8a5e' },
      heardFromPeers,
      noteId: 'note',
    }
    const first = parseMarkdown(value) ?? { text: value, blocks: [], definitions: new Map() }
    // The map and the `onPage` callback share this one object, which is how `revise` finds the
    // page later. Until then it returns undefined.
    const person: Person & { page?: Page | undefined } = { doc, awareness }
    people.set(name, person)
    root.render(
      <SharedRichText
        {...{ value, first }}
        placeholder=""
        room={live}
        onTooHard={() => undefined}
        onPage={page => (person.page = page)}
        onChange={text => (markdown[name] = text)}
      />,
    )
  },
  connect: names => {
    // With ada and ben in an empty room, ada's turn exchanges nothing and ben's merges both.
    // Someone already joined must not be named again, or their listeners would be registered
    // twice.
    for (const name of names) {
      const person = people.get(name)
      if (person) join(person.doc, person.awareness)
    }
  },
  revise: (name, text) => people.get(name)?.page?.revise(() => text),
}

Object.assign(globalThis, { sharedNote: page })
