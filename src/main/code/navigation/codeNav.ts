/** Finds definitions and uses in a project's code, with one TypeScript server for each folder that agents work in. */
import { messageOf } from '../../../shared/basics/messageOf'
import { withTimeout } from '../../../shared/basics/withTimeout'
import { realPath } from '../../files/isWithin'
import { programsMayRun } from '../../runtimes/ownPrograms'
import type { Service } from './service'
import { resolveTsServer } from './tsServer'

const TIMEOUT_MS = 10_000
const NOT_HERE =
  "Code navigation isn't available in this folder (it needs a TypeScript or JavaScript project). Search with grep instead."

/** `extra` names more folders in which the project's own TypeScript may be installed. No question ever fails. */
export class CodeNav {
  timeoutMs = TIMEOUT_MS
  /** By real path: where the latest request leaves it. Each waits for the one before, so none starts twice. */
  readonly services = new Map<string, Promise<Service | undefined>>()
  readonly #isTrusted: () => boolean
  /** The real paths of the folders that were asked about, which can't be found out once a folder has gone. */
  readonly #roots = new Map<string, string>()

  /** A project's own compiler is its code, so it runs only where the person trusts the project. */
  constructor(isTrusted: () => boolean) {
    this.#isTrusted = isTrusted
  }

  /** Starts and loads nothing. */
  available(folder: string, extra: readonly string[] = []): boolean {
    return this.#isTrusted() && resolveTsServer(folder, extra) !== undefined
  }

  findDefinition(folder: string, target: string, extra: readonly string[] = []): Promise<string> {
    return this.#ask('findDefinition', folder, target, extra)
  }

  findReferences(folder: string, target: string, extra: readonly string[] = []): Promise<string> {
    return this.#ask('findReferences', folder, target, extra)
  }

  symbolOutline(folder: string, file: string, extra: readonly string[] = []): Promise<string> {
    return this.#ask('symbolOutline', folder, file, extra)
  }

  /** The folder's service, started when none lives there. */
  service(folder: string, extra: readonly string[]): Promise<Service | undefined> {
    const root = realPath(folder)
    if (!root || !this.#isTrusted()) return Promise.resolve(undefined)
    this.#roots.set(folder, root)
    const next = Promise.resolve(this.services.get(root)).then(async running => {
      if (running && !running.client.dead) return running
      const command = (await programsMayRun(root)) ? resolveTsServer(root, extra) : undefined
      return command && new (await import('./service')).Service(command, root)
    })
    // The caller hears of a failure; the next one tries anew.
    this.services.set(
      root,
      next.catch(() => undefined),
    )
    return next
  }

  async stop(folder: string): Promise<void> {
    const root = realPath(folder) ?? this.#roots.get(folder) ?? folder
    const service = this.services.get(root)
    this.services.delete(root)
    this.#roots.delete(folder)
    await (await service)?.client.stop()
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.services.keys()].map(root => this.stop(root)))
  }

  async #ask(
    question: 'findDefinition' | 'findReferences' | 'symbolOutline',
    folder: string,
    subject: string,
    extra: readonly string[],
  ): Promise<string> {
    const answer = async (): Promise<string> => {
      const service = await this.service(folder, extra)
      if (!service) return NOT_HERE
      const questions = await import('./questions')
      return service.inTurn(() => questions[question](service, subject.trim()))
    }
    const failed = (error: unknown): string =>
      `Code navigation failed: ${messageOf(error)}. Search with grep instead.`
    return (
      (await withTimeout(answer().catch(failed), this.timeoutMs)) ??
      `The code index didn't answer within ${this.timeoutMs / 1000} s (it may still be loading the project). Search with grep instead, or try again shortly.`
    )
  }
}
