/**
 * A team's repository on GitHub, whose cards land by pull requests. Others work on these there, and GitHub doesn't always
 * answer.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { waitsOnGitHub } from '../../../src/shared/landing/outcome'
import { setEnvironment } from '../../kit/cleanup'
import type { PullRequest } from '../../kit/githubApi'
import { type GitHub, GITHUB_REMOTE, startGitHub } from '../../kit/githubServer'
import { CardShop } from '../core/cardShop'
import { Computer } from '../core/computer'
import { programs } from '../core/programs'
import { minus, Repository } from '../git/history'

export const BASE = 'main'
const REF = `refs/heads/${BASE}`

const FILES = {
  '.halvo/agents/lead.md': '---\nname: Sam\norchestrator: true\n---\n',
  '.halvo/agents/ada.md': '---\nname: Ada\nrole: Writer\n---\n',
  '.halvo/agents/ben.md': '---\nname: Ben\nrole: Builder\n---\n',
}

export class PullShop extends CardShop {
  readonly github: GitHub
  readonly #stop: () => void
  readonly #here: Repository
  readonly #there: Repository
  /** The base's commits from before the walk. */
  readonly #first: ReadonlySet<string>
  /** Whose each word is, as long as somebody wants it. */
  readonly #words = new Map<string, string>()
  #count = 0

  static async open(): Promise<PullShop> {
    let server: Awaited<ReturnType<typeof startGitHub>> | undefined
    setEnvironment({ GIT_AUTHOR_DATE: undefined, GIT_COMMITTER_DATE: undefined })
    const computer = await Computer.start({
      files: FILES,
      git: true,
      prepare: async folder => {
        const place = join(dirname(folder), 'github')
        mkdirSync(place)
        server = await startGitHub(place)
        setEnvironment(server.env)
        await programs.type(folder, `git remote add origin ${GITHUB_REMOTE}; git push -qu origin ${BASE}`)
      },
      settings: {
        isolation: 'worktree',
        workBranch: BASE,
        landing: 'pr',
        reviewMode: 'off',
        budget: { perTaskUsd: 0 },
        maxTurns: 10_000,
        defaults: { permissionMode: 'bypassPermissions' },
      },
    })
    if (!server) throw new Error('GitHub hasn’t started.')
    return new PullShop(computer, server.github, server.stop)
  }

  private constructor(computer: Computer, github: GitHub, stop: () => void) {
    super(computer)
    this.github = github
    this.#stop = stop
    this.#here = new Repository(join(computer.folder, '.git'))
    this.#there = new Repository(join(dirname(computer.folder), 'github/shop/site.git'))
    this.#first = this.#there.since([this.#there.at(REF) ?? ''])
  }

  get openPulls(): readonly PullRequest[] {
    return this.github.pulls.filter(({ state }) => state === 'OPEN')
  }

  /** The card that a pull request has the work of. */
  cardOf({ headRefName }: PullRequest): string {
    return /^halvo\/(c\d+)-/.exec(headRefName)?.[1] ?? headRefName
  }

  /** A new word for a card's work, on a page of its own. */
  word(cardId: string): string {
    this.#count += 1
    const word = `w${this.#count}`
    this.#words.set(word, cardId)
    return word
  }

  write(folder: string, cardId: string): string {
    const word = this.word(cardId)
    writeFileSync(join(folder, `${word}.txt`), `${word}\n`)
    return word
  }

  override putAway(cardId: string): void {
    for (const [word, by] of this.#words) if (by === cardId) this.#words.delete(word)
  }

  async rest(): Promise<void> {
    if (this.isOpen) await this.computer.pass(1000)
  }

  /** What is on the base, here or on GitHub, and came there in another way than by a merge on GitHub. */
  get smuggled(): readonly string[] {
    const merged = this.github.pulls.flatMap(({ mergeCommit }) => mergeCommit ?? [])
    const allowed = this.#there.since(merged, this.#first)
    return [this.#here, this.#there].flatMap((repository, at) => {
      const tip = repository.at(REF)
      const others = tip ? [...repository.since([tip], this.#first)].filter(id => !allowed.has(id)) : []
      const words = new Set(others.flatMap(id => [...repository.wordsAt(id)]))
      return others.length
        ? [`${BASE} ${at ? 'on GitHub' : 'here'} has ${[...words].join(', ') || 'a commit'}.`]
        : []
    })
  }

  /** Cards that are done, and whose work isn't where they say. */
  get unmerged(): readonly string[] {
    const there = this.#there.wordsAt(this.#there.at(REF))
    return this.cardsIn('done').flatMap(({ id, doneNote }) => {
      const own = [...this.#words].flatMap(([word, by]) => (by === id ? word : []))
      const missing = minus(own, there)
      return missing.length ? [`${id} (${doneNote}) lacks ${missing.join(', ')} on ${BASE}.`] : []
    })
  }

  /** Cards that stand still without a word. */
  get silent(): readonly string[] {
    const needs = this.isOpen ? this.office.needsOfPerson() : new Map<string, string>()
    return this.cardsIn('doing', 'review').flatMap(card => {
      const moves = this.office.isRunning(card) || card.review?.verdict === 'running'
      const waits = waitsOnGitHub(card, this.office.state.worktrees)
      return moves || waits || needs.has(card.id) ? [] : [`${card.id} stands still in “${card.column}”.`]
    })
  }

  override async close(): Promise<void> {
    await super.close()
    this.#stop()
  }
}
