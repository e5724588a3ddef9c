/** The editor's language servers: one for each project and server, started at first use. */
import { realpath } from 'node:fs/promises'
import type { LanguageServerStatus } from '../../../shared/channels/editor'
import { programsMayRun } from '../../runtimes/ownPrograms'
import { changesBetween, type FileMarks, markFiles } from './fileChanges'
import { installCommand, resolveServer, type ServerDefinition, serverFor } from './languageServers'
import type { LspClient } from './lspClient'

type Running = { readonly client: LspClient; marks: FileMarks; lookedAt: number }

/** How long what lies on disk is taken to be the same: the editor calls at every key. */
const FRESH_MS = 2000

export class LspPool {
  readonly folderOf: (projectId: string) => string
  readonly #isTrusted: (projectId: string) => boolean
  /** By project and server: where the latest `get` leaves it. Each waits for the one before, so none starts twice. */
  readonly #clients = new Map<string, Promise<Running | undefined>>()

  /** Some servers run what a project brings, such as its Gemfile, so a project that isn't trusted gets none. */
  constructor(folderOf: (projectId: string) => string, isTrusted = (_projectId: string): boolean => true) {
    this.folderOf = folderOf
    this.#isTrusted = isTrusted
  }

  async status(language: string): Promise<LanguageServerStatus> {
    const server = serverFor(language)
    if (!server) return { supported: false }
    const installed = (await resolveServer(server)) !== undefined
    return { supported: true, name: server.name, installed, install: installCommand(server.id) }
  }

  /** A living client that knows what changed on disk; nothing when no server for the language is installed. */
  async get(projectId: string, language: string): Promise<LspClient | undefined> {
    const server = serverFor(language)
    if (!server || !this.#isTrusted(projectId)) return undefined
    const key = `${projectId}:${server.id}`
    const before = this.#clients.get(key)
    const next = Promise.resolve(before).then(running =>
      running && !running.client.dead
        ? reportChanges(running)
        : this.#start(projectId, server, running?.client),
    )
    // The caller hears of a failure; the next one begins where this one did.
    this.#clients.set(
      key,
      next.catch(() => before),
    )
    return (await next)?.client
  }

  /** Ends a project's servers. */
  stop(projectId: string): Promise<void> {
    return this.#stop(key => key.startsWith(`${projectId}:`))
  }

  stopAll(): Promise<void> {
    return this.#stop(() => true)
  }

  async #stop(isMeant: (key: string) => boolean): Promise<void> {
    const meant = [...this.#clients].filter(([key]) => isMeant(key))
    for (const [key] of meant) this.#clients.delete(key)
    await Promise.all(meant.map(async ([, running]) => (await running)?.client.stop()))
  }

  async #start(projectId: string, server: ServerDefinition, dead?: LspClient): Promise<Running | undefined> {
    const command = await resolveServer(server)
    const root = await realpath(this.folderOf(projectId))
    if (!command || !(await programsMayRun(root))) return undefined
    const [{ LspClient }, marks] = await Promise.all([
      import('./lspClient'),
      markFiles(root, server.files, isSkipped),
    ])
    const client = new LspClient(server, command, root)
    for (const [path, { language, text }] of dead?.documents ?? []) {
      client.open(path, language, text).catch(failsTheNextQuestion)
    }
    return { client, marks, lookedAt: Date.now() }
  }
}

const reportChanges = async (running: Running): Promise<Running> => {
  if (Date.now() - running.lookedAt < FRESH_MS) return running
  const { client, marks } = running
  running.marks = await markFiles(client.root, client.def.files, isSkipped)
  running.lookedAt = Date.now()
  const changes = changesBetween(marks, running.marks).filter(({ path }) => !client.isOpen(path))
  await client.report(changes).catch(failsTheNextQuestion)
  return running
}

/** A server that couldn't start says so to whoever asks it something. */
const failsTheNextQuestion = (): void => undefined

const isSkipped = (name: string): boolean =>
  name.startsWith('.') || ['node_modules', 'venv', '__pycache__', 'target', 'vendor'].includes(name)
