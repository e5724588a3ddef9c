/**
 * A repository on which agents, a person and a teammate work. Every edit is a word that occurs only once, so the journal
 * knows whose each is, and what became of it.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setEnvironment } from '../../kit/cleanup'
import { CardShop } from '../core/cardShop'
import { Computer } from '../core/computer'
import type { HeldTurn } from '../core/model'
import { programs } from '../core/programs'
import { minus, NONE, Repository, type Words, wordsIn } from './history'

const LINES = 200
/** Nothing stands on neighbouring lines, so no two edits can be in each other's way. */
const PAGE = Array.from({ length: LINES }, (_, at) => `${at + 1}:\n\n`).join('')

const PAGES = ['one.txt', 'two.txt']

const FILES = {
  ...Object.fromEntries(PAGES.map(page => [page, PAGE])),
  '.gitignore': 'node_modules/\n*.own.txt\n',
  '.halvo/agents/lead.md': '---\nname: Sam\norchestrator: true\n---\n',
  '.halvo/agents/ada.md': '---\nname: Ada\nrole: Writer\n---\n',
  '.halvo/agents/ben.md': '---\nname: Ben\nrole: Builder\n---\n',
}

/** The teammate has a copy of their own. The person has pushed before, so they know where their work goes. */
const SET_UP = `
git init -q --bare -b main ../origin.git
git remote add origin ../origin.git
git switch -qc dev
git push -qu origin main dev
git clone -q ../origin.git ../teammate
mkdir node_modules
ln -s .. node_modules/site`

/** The repository's own package, by which its checks get at the pages, and one that others wrote. */
const [SITE, TOOL] = ['node_modules/site', 'node_modules/tool']

export const WORK = 'dev'

type Word = {
  /** A card's id, or who it was. */
  readonly by: string
  readonly turn?: string | undefined
  has: 'been written' | 'landed' | 'been set aside' | 'been taken out'
}

type Breach = { readonly promise: string; readonly what: string }

export const KEPT =
  'A word that nobody deleted on purpose is in somebody’s files, in a commit that can be reached, or in a stash.'
export const OWN =
  'What a card lands has that card’s words and no others, but for what somebody took out that its agent had merged by hand.'
export const STAYS_OUT = 'What somebody took out doesn’t come back, unless an agent had merged it by hand.'
export const TOLD = 'No card stands still without a true sentence that says why.'
export const NO_CONFLICT = 'No card conflicts over lines that it didn’t change.'
export const SHARED =
  'What the team has pushed is there when a card begins, and what lands gets to the team, unless somebody rewrote it.'
export const FINISHED = 'What lands was finished by an agent.'
export const SEEN = 'What runs in a checkout sees the checkout’s words.'

export class Workshop extends CardShop {
  readonly #repository: Repository
  readonly #origin: Repository
  readonly #teammates: Repository
  readonly #journal = new Map<string, Word>()
  #breaches: readonly Breach[] = []
  /** What the work branch had when somebody last did something by hand. */
  #work: Words = NONE
  /** The same when an agent merged it by hand. */
  readonly #mergedByAgents = new Set<string>()
  /** What the person has taken out of it, and out of the base. */
  readonly #out = { [WORK]: new Set<string>(), main: new Set<string>() }
  /** Whether somebody has rewritten the work branch, here or on origin. Only they can join the two again. */
  #isRewritten = false
  /** What was on origin's copy by then. */
  #shared: Words = NONE
  /** What somebody has taken out of any branch that is shared. */
  readonly #removed = new Set<string>()
  /** What is on none of them since. A card that was cut from one may still have it, until that ends. */
  #gone: ReadonlySet<string> = new Set()
  /** The checkouts that have been looked at. */
  #begun: ReadonlySet<string> = new Set()
  /** The commits of cards that have been looked at. */
  readonly #judged = new Set<string>()
  /** The version of the tool that somebody has installed in a folder last. */
  readonly #installed = new Map<string, string>()
  #versions = 0
  /** Where the work branch stood when somebody last did something by hand. */
  #workTip: string | undefined

  static async open(): Promise<Workshop> {
    const shops: Workshop[] = []
    setEnvironment({ GIT_AUTHOR_DATE: undefined, GIT_COMMITTER_DATE: undefined })
    const computer = await Computer.start({
      files: FILES,
      git: true,
      prepare: folder => {
        setGitClock()
        return type(folder, SET_UP)
      },
      settings: {
        isolation: 'worktree',
        workBranch: WORK,
        reviewMode: 'off',
        budget: { perTaskUsd: 0 },
        maxTurns: 10_000,
        defaults: { permissionMode: 'bypassPermissions' },
        checks: { command: 'make', auto: true, maxFixes: 1 },
      },
      furnish: office => {
        office.checkShell = async folder => {
          shops[0]?.judgeChecks(folder)
          return { ok: true, output: 'All is well.' }
        }
        // The person says yes to whatever an agent asks.
        office.askPermissionFull = async () => ({ allow: true })
      },
    })
    const shop = new Workshop(computer)
    shops.push(shop)
    await shop.install(shop.folder)
    return shop
  }

  private constructor(computer: Computer) {
    super(computer)
    this.#repository = new Repository(join(computer.folder, '.git'))
    this.#origin = new Repository(join(dirname(computer.folder), 'origin.git'))
    this.#teammates = new Repository(join(this.teammate, '.git'))
  }

  get teammate(): string {
    return join(dirname(this.folder), 'teammate')
  }

  /** The engine's own name for a turn. */
  turnId({ call }: HeldTurn): string | undefined {
    return this.office.agents.get(call.asker?.agentId ?? '')?.turn?.id
  }

  // What is written

  /** The file that the next word goes to. */
  nextPage(folder: string): string {
    return join(folder, PAGES[(this.#journal.size + 1) % PAGES.length] ?? '')
  }

  nextFile(folder: string): string {
    return join(folder, `w${this.#journal.size + 1}.txt`)
  }

  /** Writes a new word on a line that nobody else has, and gives it. */
  write(folder: string, by: string, turn?: string): string {
    const number = this.#journal.size + 1
    const word = `w${number}`
    const page = this.nextPage(folder)
    const line = new RegExp(`^${Math.ceil(number / PAGES.length)}:$`, 'm')
    writeFileSync(page, readFileSync(page, 'utf8').replace(line, `$& ${word}`))
    this.#journal.set(word, { by, turn, has: 'been written' })
    return word
  }

  /** A file that git ignores, and that only somebody who insists commits. */
  nextIgnored(folder: string): string {
    return join(folder, `w${this.#journal.size + 1}.own.txt`)
  }

  get hasIgnored(): boolean {
    return readdirSync(this.folder).some(name => name.endsWith('.own.txt'))
  }

  /** The names of such files that cards bring, and that the person has none of. */
  get ignoredOfCards(): readonly string[] {
    if (!this.isOpen) return []
    const names = [...this.office.state.worktrees.values()]
      .filter(({ path }) => existsSync(path))
      .flatMap(({ path }) => readdirSync(path).filter(name => name.endsWith('.own.txt')))
    return names.filter(name => !existsSync(join(this.folder, name)))
  }

  /** Makes a file with a new word, which it gives. */
  writeFile(folder: string, by: string, turn?: string, file = this.nextFile(folder)): string {
    const word = `w${this.#journal.size + 1}`
    writeFileSync(file, `${word}\n`)
    this.#journal.set(word, { by, turn, has: 'been written' })
    return word
  }

  /** The person commits a new word in a card's checkout while `land` has that land. Gives the word, if it came to that. */
  async commitMeanwhile(cardId: string, land: () => Promise<void>): Promise<string | undefined> {
    const { path = '' } = this.office.state.worktrees.get(cardId) ?? {}
    const word = `w${this.#journal.size + 1}`
    const hook = join(this.folder, '.git/hooks/commit-msg')
    const isLanding = `case $PWD in *-land-*) grep -qx 'Card ${cardId}' "$1";; *) false;; esac`
    const inTerminal = `cd '${path}'; unset $(git rev-parse --local-env-vars); echo ${word} >${word}.txt`
    const lines = [
      '#!/bin/sh',
      `${isLanding} || exit 0`,
      `rm '${hook}'`,
      `(${inTerminal}; git add ${word}.txt; git commit -qm Late)`,
    ]
    writeFileSync(hook, lines.join('\n'), { mode: 0o755 })
    await land()
    const hasCome = !existsSync(hook)
    rmSync(hook, { force: true })
    if (hasCome) this.#journal.set(word, { by: 'person', has: 'been written' })
    return hasCome ? word : undefined
  }

  /** Somebody installs the tool's next version, as package managers do: what was there before goes. */
  async install(folder: string): Promise<string> {
    this.#versions += 1
    const version = `version ${this.#versions}`
    await type(folder, `rm -rf ${TOOL}; mkdir -p ${TOOL}; echo ${version} >${TOOL}/about`)
    this.#installed.set(folder, version)
    return version
  }

  /** Somebody runs a line in a shell. Gives whether it went through. */
  async run(folder: string, line: string, by = 'person'): Promise<boolean> {
    let isDone = false
    await this.byHand(by, line, async () => {
      isDone = await type(folder, line)
    })
    const isAgents = by !== 'person' && by !== 'teammate'
    if (isDone && isAgents && line.includes('git merge'))
      for (const word of this.#on(WORK)) this.#mergedByAgents.add(word)
    return isDone
  }

  /** The person commits what is staged. Gives whether there was anything. */
  async commitStaged(): Promise<boolean> {
    const before = this.#repository.at('HEAD')
    const isDone = await this.run(this.folder, 'git commit -qm Staged')
    const [old, now] = [before, this.#repository.at('HEAD')].map(id => this.#repository.wordsAt(id))
    const onDisk = new Set(filesWords(this.folder))
    const taken = minus(old ?? NONE, now ?? NONE).filter(word => onDisk.has(word))
    const brought = minus(now ?? NONE, old ?? NONE, onDisk)
    if (taken.length)
      this.#breach(KEPT, `A commit takes out ${this.#told(taken)}, which the files still have.`)
    if (brought.length) this.#breach(STAYS_OUT, `A commit brings ${this.#told(brought)}, which no file has.`)
    return isDone
  }

  /**
   * What somebody takes out by this is deleted on purpose, and what they bring back counts again. An agent may only take
   * out words of its own card.
   */
  async byHand(by: string, what: string, act: () => unknown): Promise<void> {
    const [held, branches] = [this.#held, this.#branches]
    const before: Readonly<Record<string, Words>> = { [WORK]: this.#on(WORK), main: this.#on('main') }
    // Whoever takes back a merge leaves what it had brought to the others, and may get it from them again.
    const merged: typeof before = { [WORK]: this.#mergedLast(WORK), main: this.#mergedLast('main') }
    await act()
    for (const [at, { repository, ref, tip }] of this.#branches.entries()) {
      const old = branches[at]?.tip
      for (const word of minus(repository.wordsAt(old), repository.wordsAt(tip))) this.#removed.add(word)
      const isRewritten = old && !(tip && repository.since([tip]).has(old))
      if (isRewritten && ref.endsWith(WORK)) this.#isRewritten = true
    }
    const onBranches = new Set(this.#branches.flatMap(({ repository, tip }) => [...repository.wordsAt(tip)]))
    this.#gone = new Set(minus(this.#removed, onBranches))
    const nowHeld = this.#held
    for (const word of minus(held, nowHeld)) {
      const writer = this.#journal.get(word)?.by
      if (by !== 'person' && by !== 'teammate' && writer !== by)
        this.#breach(KEPT, `${word} of ${writer} is lost to “${what}” of ${by}.`)
      this.#note(word, 'been taken out')
    }
    for (const word of minus(nowHeld, held)) this.#note(word, 'been written')
    for (const [branch, out] of Object.entries(this.#out)) {
      const now = this.#on(branch)
      for (const word of minus(before[branch] ?? NONE, now, merged[branch] ?? NONE)) out.add(word)
      for (const word of now) out.delete(word)
    }
    this.#noteWork()
  }

  #noteWork(): void {
    this.#work = this.#on(WORK)
    this.#workTip = this.#repository.at(`refs/heads/${WORK}`)
    this.#shared = this.#on(WORK, this.#origin)
  }

  /** What a turn wrote is taken out again, and with it what the person has written in its files since, as they have heard. */
  undo(turn: string): void {
    const held = this.#held
    for (const [word, each] of this.#journal) {
      const isTheirs = each.by === 'person' && !held.has(word)
      if (each.turn === turn || isTheirs) this.#note(word, 'been taken out')
    }
  }

  override putAway(cardId: string, has: 'been taken out' | 'been set aside'): void {
    for (const word of this.#ownOf(cardId)) this.#note(word, has)
  }

  #note(word: string, has: Word['has']): void {
    const known = this.#journal.get(word)
    if (known) known.has = has
  }

  #ownOf(cardId: string): readonly string[] {
    return [...this.#journal].flatMap(([word, { by, has }]) =>
      by === cardId && has === 'been written' ? word : [],
    )
  }

  // What is there

  /** The branch that the project's folder is on. */
  get branch(): string | undefined {
    const head = readFileSync(join(this.folder, '.git/HEAD'), 'utf8').trim()
    return head.startsWith('ref: refs/heads/') ? head.slice('ref: refs/heads/'.length) : undefined
  }

  /** What the person has begun in the project's folder and left half finished. */
  get begun(): 'bisect' | 'rebase' | undefined {
    const has = (name: string): boolean => existsSync(join(this.folder, '.git', name))
    return has('rebase-merge') ? 'rebase' : has('BISECT_START') ? 'bisect' : undefined
  }

  /** Whether git keeps the work branch for that, so that nobody else can move it. */
  get #isHeld(): boolean {
    const { begun } = this
    if (!begun) return false
    const file = begun === 'rebase' ? 'rebase-merge/head-name' : 'BISECT_START'
    return readFileSync(join(this.folder, '.git', file), 'utf8')
      .trim()
      .endsWith(WORK)
  }

  /** How many commits lie below the newest one in a folder, by first parents. */
  depth(ref = 'HEAD'): number {
    let depth = -1
    for (let id = this.#repository.at(ref); id; id = this.#repository.commit(id).parents[0]) depth += 1
    return depth
  }

  get hasStash(): boolean {
    return this.#repository.at('refs/stash') !== undefined
  }

  /** Whether the person has words in the project's folder that aren't committed. */
  get hasEdits(): boolean {
    return this.loose.length > 0
  }

  get loose(): readonly string[] {
    return minus(filesWords(this.folder), this.#repository.wordsAt(this.#repository.at('HEAD')))
  }

  /** Whether only the person can join the work branch with origin's: it was rewritten, or they are in the way. */
  get #isApartByHand(): boolean {
    return this.#isRewritten || this.#isHeld || (this.hasEdits && this.branch === WORK)
  }

  /** Whether the folder's branch and the one on origin are two. */
  get isApart(): boolean {
    const { branch } = this
    if (branch === undefined) return false
    return this.#repository.at(`refs/heads/${branch}`) !== this.#origin.at(`refs/heads/${branch}`)
  }

  /** What came to a branch by its newest commit, if that is a merge. */
  #mergedLast(branch: string): Words {
    const tip = this.#repository.at(`refs/heads/${branch}`)
    return this.#repository.wordsAt(tip && this.#repository.commit(tip).parents[1])
  }

  /** The words on a branch. */
  #on(branch: string, repository = this.#repository): Words {
    return repository.wordsAt(repository.at(`refs/heads/${branch}`))
  }

  /** What is shared: the base and the work branch, here and on origin. */
  get #branches() {
    return [this.#repository, this.#origin].flatMap(repository =>
      ['refs/heads/main', `refs/heads/${WORK}`].map(ref => ({ repository, ref, tip: repository.at(ref) })),
    )
  }

  /** Every word that is anywhere. */
  get #held(): Words {
    const folders = [this.folder, this.teammate, ...this.#repository.checkouts]
    const repositories = [this.#repository, this.#origin, this.#teammates]
    return new Set([...folders.flatMap(filesWords), ...repositories.flatMap(({ words }) => [...words])])
  }

  // What is promised

  #breach(promise: string, what: string): void {
    this.#breaches = [...this.#breaches, { promise, what }]
  }

  /** What has broken a promise since this was last asked. */
  take(promise: string): readonly string[] {
    const found = this.#breaches.filter(each => each.promise === promise)
    this.#breaches = this.#breaches.filter(each => each.promise !== promise)
    return found.map(({ what }) => what)
  }

  /** The project's checks run in a folder. */
  judgeChecks(folder: string): void {
    const [cardId = ''] = [...this.office.state.worktrees].find(([, { path }]) => path === folder) ?? []
    const words = new Set(filesWords(join(folder, SITE)))
    const missing = minus(this.#ownOf(cardId), words)
    if (missing.length) this.#breach(SEEN, `The checks of ${cardId} don't see ${missing.join(', ')}.`)
  }

  /** What is installed in a folder is there for whatever runs in it, and nowhere else. */
  #judgeInstalled(): void {
    const checkouts = this.isOpen ? [...this.office.state.worktrees.values()].map(({ path }) => path) : []
    for (const folder of this.#installed.keys())
      if (!existsSync(join(folder, '.git'))) this.#installed.delete(folder)
    for (const folder of [this.folder, ...checkouts.filter(existsSync)]) {
      const about = join(folder, TOOL, 'about')
      const found = existsSync(about) ? readFileSync(about, 'utf8').trim() : 'no tool'
      const wanted = this.#installed.get(folder) ?? this.#installed.get(this.folder)
      if (found !== wanted) this.#breach(SEEN, `${folder} has ${found}, and not ${wanted}.`)
    }
  }

  async rest(): Promise<void> {
    // A landing that waits for the person's edits looks every few seconds whether they are in its way still.
    await this.computer.pass(this.cardsIn('review').some(({ landError }) => landError) ? 6000 : 1000)
    setGitClock()
    this.#judgeStarts()
    this.#judgeInstalled()
    this.#judgeLandings()
    this.#judgeWork()
    this.#judgeStanding()
    const held = this.#held
    for (const [word, { by, has }] of this.#journal) {
      if (has === 'been taken out' || held.has(word) || this.#gone.has(word)) continue
      this.#note(word, 'been taken out')
      this.#breach(KEPT, `${word} of ${by} is nowhere any more. It had ${has}.`)
    }
  }

  #judgeLandings(): void {
    for (const { id, landedAs, taskId } of this.cardsIn('done')) {
      if (!landedAs || this.#judged.has(landedAs)) continue
      this.#judged.add(landedAs)
      const { parents, words } = this.#repository.commit(landedAs)
      const before = this.#repository.wordsAt(parents[0])
      const own = new Set(this.#ownOf(id))
      const brought = new Set(minus(words, before))
      const cameBack = [...this.#out[WORK]].filter(word => this.#mergedByAgents.has(word))
      const foreign = minus(brought, own, new Set(cameBack))
      const [missing, taken] = [minus(own, brought), minus(before, words)]
      if (foreign.length) this.#breach(OWN, `${id} has landed with ${this.#told(foreign)}.`)
      if (missing.length) this.#breach(OWN, `${id} has landed without ${this.#told(missing)}.`)
      if (taken.length) this.#breach(OWN, `${id} has taken out ${this.#told(taken)}.`)
      const { status } = this.office.taskById(taskId) ?? {}
      if (status !== 'done') this.#breach(FINISHED, `${id} has landed, and its last run is ${status}.`)
      for (const word of own) this.#note(word, 'landed')
      const unshared = this.#isApartByHand ? [] : minus(own, this.#on(WORK, this.#origin))
      if (unshared.length) this.#breach(SHARED, `${id} has landed, and origin lacks ${unshared.join(', ')}.`)
    }
  }

  /** Whoever begins has the newest code. */
  #judgeStarts(): void {
    if (!this.isOpen) return
    const { worktrees } = this.office.state
    for (const [id, { path }] of worktrees) {
      const isNew = !this.#begun.has(path) && !this.#isApartByHand
      const missing = isNew ? minus(this.#shared, new Set(filesWords(path)), this.#removed) : []
      if (missing.length) this.#breach(SHARED, `${id} begins without ${this.#told(missing)}.`)
    }
    this.#begun = new Set([...worktrees.values()].map(({ path }) => path))
  }

  /** What became of the work branch by itself. */
  #judgeWork(): void {
    const work = this.#on(WORK)
    const lost = minus(this.#work, work, this.#removed)
    // Whoever takes something out of the work branch alone gets it again from the base.
    const others = new Set([
      ...this.#on('main'),
      ...minus(this.#on('main', this.#origin), this.#out.main),
      ...this.#mergedByAgents,
    ])
    const back = [...work].filter(word => this.#out[WORK].has(word) && !others.has(word))
    if (lost.length) this.#breach(KEPT, `${WORK} has lost ${this.#told(lost)}.`)
    if (back.length) this.#breach(STAYS_OUT, `${WORK} has ${this.#told(back)} again.`)
    if (
      this.begun === 'rebase' &&
      this.#isHeld &&
      this.#workTip !== this.#repository.at(`refs/heads/${WORK}`)
    )
      this.#breach(KEPT, `${WORK} has moved under the person’s rebase, whose end would take that back.`)
    for (const word of work) this.#out[WORK].delete(word)
    this.#noteWork()
  }

  /** No card stands still without a sentence that says why. */
  #judgeStanding(): void {
    const needs = this.isOpen ? this.office.needsOfPerson() : new Map<string, string>()
    for (const card of this.cardsIn('doing', 'review')) {
      const { id, column, landError, needsInput, review } = card
      const moves = this.office.isRunning(card) || review?.verdict === 'running'
      if (!moves && !needs.has(id))
        this.#breach(TOLD, `${id} stands still in “${column}”, and nothing says why.`)
      if (needsInput?.reason === 'conflict') this.#breach(NO_CONFLICT, `${id}: ${needsInput.question}`)
      if (landError && !this.hasEdits && !this.#isHeld)
        this.#breach(TOLD, `${id}: ${landError.reason}. ${landError.detail}`)
    }
    for (const { id, landTries, description } of this.cardsIn('todo', 'doing', 'review'))
      if (landTries) this.#breach(NO_CONFLICT, `${id}: ${description}`)
  }

  #told(words: readonly string[]): string {
    return words.map(word => `${word} of ${this.#journal.get(word)?.by}`).join(', ')
  }
}

const filesWords = (folder: string): readonly string[] =>
  existsSync(folder)
    ? readdirSync(folder).flatMap(name =>
        name.endsWith('.txt') ? wordsIn(readFileSync(join(folder, name), 'utf8')) : [],
      )
    : []

/** Git goes by the walk's time, or whether two commits are one would depend on how busy this computer is. */
const setGitClock = (): void => {
  process.env.GIT_AUTHOR_DATE = process.env.GIT_COMMITTER_DATE = new Date().toISOString()
}

/** Gives whether it went through. */
const type = (folder: string, line: string): Promise<boolean> =>
  programs.type(folder, line, { GIT_EDITOR: 'true' })
