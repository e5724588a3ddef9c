/**
 * A teammate's computer, signed in to the team server. All of the app is loaded anew for each (see `Seat`), so nothing in
 * it is another computer's.
 */
import { Computer, connect } from '../core/computer'
import { endApp, type ENDS } from '../core/ends'
import { type Call, model } from '../core/model'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app, offices } from '../../../src/main/app/state'
import { db } from '../../../src/main/server/client'
import { signIn } from '../../../src/main/server/signIn'
import { followTeam } from '../../../src/main/server/teamChanges'
import { startProjectSync } from '../../../src/main/server/teamSync'
import type { ProjectShare } from '../../../src/shared/app/projects'
import { setUserDataFolder } from '../../../src/shell/folders'
import { plansOf } from '../../kit/office'
import type { Person } from '../../kit/teamServer'

const FILES = {
  '.halvo/agents/lead.md': '---\nname: Sam\norchestrator: true\n---\n',
  '.halvo/agents/ada.md': '---\nname: Ada\nrole: Writer\nhiredAt: 1\n---\n',
  '.halvo/agents/joe.md': '---\nname: Joe\nrole: Scout\nhiredAt: 2\n---\n',
}

/** Each of them hired a Mia of their own. The other agents came with the project. */
const filesOf = ({ id }: Pick<Person, 'id'>) => ({
  ...FILES,
  [`.halvo/agents/mia-${id.slice(-4)}.md`]: '---\nname: Mia\nrole: Baker\nhiredAt: 3\n---\n',
})

/** The computer with the team's project, while one is open there. */
let computer: Computer | undefined

/** What stays while the app is closed. */
export type Kept = {
  readonly userData: string
  readonly person: Person
  readonly share: ProjectShare
  readonly root: string
}
let kept: Partial<Kept> = {}

export const laptop = {
  signIn: async (person: Person): Promise<void> => {
    kept = { userData: await mkdtemp(join(tmpdir(), 'laptop-')), person }
    setUserDataFolder(kept.userData ?? '')
    followTeam()
    await signIn(person.email, person.password)
  },

  get computer(): Computer {
    if (!computer) throw new Error('No project is open.')
    return computer
  },

  /** Everything that was asked of a model here, oldest first. */
  get calls(): readonly Call[] {
    return model.calls
  },

  /** Waits until everything here stands still but for the held turns. */
  settle: async (): Promise<void> => computer?.settle(),

  /** The app's end, for whatever reason. Another one starts with what this one kept. */
  end: async (how: (typeof ENDS)[number]): Promise<Kept> => {
    await endApp(laptop.computer, how)
    await hangUp()
    return kept as Kept
  },

  startAgain: async (before: Kept): Promise<void> => {
    kept = before
    setUserDataFolder(before.userData)
    followTeam()
    await laptop.open(before.share, before.root)
  },

  open: async (share: ProjectShare, root?: string): Promise<void> => {
    await connect()
    const id = share.remoteId
    computer = await Computer.start({
      files: filesOf(kept.person ?? { id: '' }),
      ...(root && { root }),
      settings: { isolation: 'shared' },
      options: { projectId: id, plans: plansOf(), isShared: () => true },
    })
    kept = { ...kept, share, root: computer.root }
    const project = { id, name: 'Bakery', folder: computer.folder, share }
    app.projects = [project]
    offices.set(id, computer.office)
    // Without a network, it would wait for the walk's time.
    const joined = startProjectSync(project)
    if (!root) await joined
  },

  close: async (): Promise<void> => {
    await computer?.close()
    computer = undefined
    await hangUp()
  },
}

const hangUp = async (): Promise<void> => {
  const { auth, realtime } = await db()
  await auth.stopAutoRefresh()
  void realtime.disconnect() // It would wait for the server to agree.
}

export type Laptop = typeof laptop
