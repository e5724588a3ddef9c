import { type Allowance, TOO_MUCH } from './allowance'
import { commandWords, foldersEntered, isAssignment } from './commandWords'
import { cdTarget, expandHome, LONGEST_PATH, resolvePath, type ShellPlace } from './paths'
import type { SimpleCommand } from './shellCommands'
import { assignmentsOf } from './variables'
import { type Closer, WordReader } from './wordReader'

/** A command while it is read. */
type Draft = {
  readonly words: string[]
  readonly redirects: string[]
  inputs?: string[]
  heredoc?: string
  cwd?: string
  piped?: readonly SimpleCommand[]
  inserted?: SimpleCommand[]
  sets?: string
  split?: Set<string>
  literal?: Set<string>
  overwrites?: true
  defines?: string
}

const newDraft = (): Draft => ({ words: [], redirects: [] })

/** Commands that share an input: a line, what stands in brackets, or the body of a loop or a condition. */
type Block = {
  readonly outer?: Block
  readonly isCase?: boolean
  readonly input: readonly SimpleCommand[] | undefined
  /** What comes in to the current part of a pipeline, and where on the list that part begins. */
  piped: readonly SimpleCommand[] | undefined
  start: number
}

/** A heredoc whose body follows the line. */
type Heredoc = {
  readonly command: Draft
  readonly tag: string
  /** Tabs before the end tag don't count. */
  readonly tabs: boolean
  /** The shell puts nothing into the body. */
  readonly literal: boolean
}

/** A brace in a word that has nothing inserted, whose text may hold braces of its own. */
const BRACE = /^[^(`{]*\{[^(`]*$/

const unquoted = (written: string): string => written.replaceAll(/\\[^]|'[^']*'|"(?:\\[^]|[^"\\])*"/g, '')

/** Whether the shell puts something into a word, by how it is written. In single quotes, a "$" stands for itself. */
const inserts = (written: string): boolean =>
  /[$`]/.test(
    written.replaceAll(/\\[^]|'[^']*'|"(?:\\[^]|[^"\\])*"/g, part =>
      part.startsWith('"') ? part.replaceAll(/\\[^]/g, '') : '',
    ),
  )

const UNMATCHED = "its quotes or brackets don't match up"

const unreadable = (text: string, why: string): SimpleCommand => ({
  words: [text],
  redirects: [],
  unreadable: why,
})

/** Reads a line into its simple commands. */
export class ShellReader extends WordReader {
  private place: ShellPlace | undefined
  private readonly list: SimpleCommand[] = []
  private command = newDraft()
  private block: Block = { input: undefined, piped: undefined, start: 0 }
  /** The function whose body comes next. */
  private named: string | undefined
  private heredocs: Heredoc[] = []
  /** The variables that may name a folder for "cd". */
  private readonly folders = new Map<string, string>()

  /** The commands that add to a file. */
  private readonly appending = new Set<Draft>()
  /** Whether the line itself is sure to run, and whether "&&" or "||" stands before the command at hand. */
  private readonly isSure: boolean
  private dependsOnLast = false

  constructor(line: string, place: ShellPlace | undefined, allowance: Allowance, isSure: boolean) {
    super(line, allowance)
    this.place = place
    this.isSure = isSure
  }

  read(): readonly SimpleCommand[] {
    const { text, allowance } = this
    const readAll = () => {
      allowance.spend('character', text.length)
      // Shells drop zero characters, which makes other words of what stands around them.
      if (text.includes('\0')) allowance.giveUp()
      this.commands('', undefined)
      const { list, unpaired } = this
      return unpaired === undefined ? list : [...list, unreadable(unpaired, UNMATCHED)]
    }
    return allowance.within(readAll, [unreadable(text, TOO_MUCH)])
  }

  /** Reads commands up to what closes them. A "cd" among them moves only these. */
  private commands(closer: Closer, input: readonly SimpleCommand[] | undefined): void {
    const { command, block, heredocs, place, at } = this
    this.command = newDraft()
    this.block = { input, piped: input, start: this.list.length }
    this.heredocs = []
    while (this.at < this.text.length && this.text[this.at] !== closer) this.next()
    this.endCommand()
    if (this.block.outer || (closer && this.at >= this.text.length)) this.unmatched(at)
    this.at += closer.length
    this.heredocs = [...heredocs, ...this.heredocs]
    this.command = command
    this.block = block
    this.place = place
  }

  protected override insertedCommands(sign: string, closer: Closer): void {
    const { command } = this
    const start = this.list.length
    this.commands(closer, sign === '>' ? [command] : this.block.piped)
    if (sign !== '>') (command.inserted ??= []).push(...this.list.slice(start))
  }

  /** Reads one word, or the sign between two. */
  private next(): void {
    this.allowance.spend('glance')
    switch (this.text[this.at]) {
      case ' ':
      case '\t':
        this.at += 1
        return
      case '\\':
        // The line goes on in the next one.
        if (!this.skips(/\\\n/y)) this.nextWord()
        return
      case '#':
        this.skips(/[^\n]*/y)
        return
      case '\n':
        this.at += 1
        this.endPipeline()
        return this.heredocBodies()
      case ';': {
        const endsCase = this.skips(/;;&?|;&/y)
        if (!endsCase) this.at += 1
        this.endPipeline()
        if (endsCase && this.block.isCase) this.casePattern()
        return
      }
      case '|':
        if (this.skips(/\|\|/y)) return this.endPipeline({ decides: true })
        this.skips(/\|&?/y)
        return this.pipe()
      case '&':
        if (this.sees(/&>/y)) return this.redirect()
        return this.endPipeline({ decides: this.take(/&&?/y) === '&&' })
      case '<':
      case '>':
        return this.sees(/.\(/y) ? this.nextWord() : this.redirect()
      case '(':
        return this.openBracket()
      case ')':
        this.unmatched(this.at)
        this.at += 1
        return
      default:
        return this.nextWord()
    }
  }

  /** Puts the command at hand on the list. */
  private endCommand(): void {
    const { command, place } = this
    this.command = newDraft()
    const hasFiles = command.redirects.length > 0 || command.inputs || command.heredoc !== undefined
    if (hasFiles && command.words.every(isAssignment)) command.words.push('cat')
    if (!command.words.length) return
    if (this.block.piped) command.piped = this.block.piped
    const isSure = this.isSure && !this.depth && !this.block.outer && !this.dependsOnLast
    if (isSure && command.heredoc !== undefined && !this.appending.has(command)) command.overwrites = true
    if (this.named) command.defines = this.named
    this.named = undefined
    if (place) this.putInFolder(command, place)
    this.list.push(command)
    this.allowance.spend('command')
    if (!place) return
    const [program, ...args] = commandWords(command.words)
    if (program === 'cd' || program === 'pushd') this.place = this.moved(place, args)
    for (const { name, value } of assignmentsOf(command.words)) this.folders.set(name, this.withFolder(value))
  }

  /** `env -C` moves the program, but not the files that the shell opens for it. */
  private putInFolder(command: Draft, place: ShellPlace): void {
    const { folder } = foldersEntered(command.words).reduce((from, to) => this.moved(from, [to]), place)
    command.cwd = folder
    if (folder === place.folder) return
    const { redirects, inputs } = command
    if (redirects.length)
      this.list.push({ words: ['cat'], redirects: redirects.splice(0), cwd: place.folder })
    if (inputs)
      command.inputs = inputs.map(path => resolvePath(place.folder, expandHome(this.withFolder(path), place)))
  }

  private moved(place: ShellPlace, args: readonly string[]): ShellPlace {
    const way = args.map(arg => this.withFolder(arg))
    const length = way.reduce((sum, arg) => sum + arg.length, place.folder.length)
    if (length > LONGEST_PATH) this.allowance.giveUp()
    this.allowance.spend('pathCharacter', length)
    return { ...place, folder: cdTarget(place, way) }
  }

  /** A path with the value of the variable that it begins with. */
  private withFolder(path: string): string {
    const [written = '', name = '', braced = name] = /^\$(?:(\w+)|\{(\w+)\})(?=\/|$)/.exec(path) ?? []
    const folder = this.folders.get(braced)
    const whole = folder === undefined ? path : folder + path.slice(written.length)
    this.allowance.spend('character', whole.length)
    return whole
  }

  private endPipeline({ decides = false } = {}): void {
    this.endCommand()
    if (!this.depth && (decides || this.list.length > this.block.start)) this.dependsOnLast = decides
    // After a pipe, the line may end before the next command.
    if (this.list.length > this.block.start) this.startPart(this.block.input)
  }

  private pipe(): void {
    this.endCommand()
    this.startPart(this.list.slice(this.block.start))
  }

  private startPart(piped: readonly SimpleCommand[] | undefined): void {
    this.block.piped = piped
    this.block.start = this.list.length
  }

  private openBracket(): void {
    const { words } = this.command
    if (this.skips(/\([ \t]*\)/y)) {
      // The name of a function. Its commands are judged where they stand.
      if (words.length === 1) this.named = words.pop()
    } else if (!words.length && this.skips(/\(\(/y)) this.deeper(() => this.calculation())
    else {
      this.endCommand()
      this.at += 1
      this.deeper(() => this.commands(')', this.block.piped))
    }
  }

  private nextWord(): void {
    this.allowance.spend('word')
    const from = this.at
    const word = this.word()
    this.allowance.spend('character', word.length)
    const written = this.text.slice(from, this.at)
    const isBare = word === written
    if (isBare && !this.command.words.length && this.keyword(word)) return
    // The number of an open file, as in "2>".
    if (isBare && /^\d+$/.test(word) && this.sees(/[<>]/y)) return
    const hasChoices = word.includes('{') && !isAssignment(word) && (isBare || BRACE.test(unquoted(written)))
    const words = hasChoices ? this.withChoices(word) : [word]
    const isLiteral = /[$`]/.test(word) && !inserts(written)
    for (const each of words) {
      if (isLiteral) this.allowance.spend('character', this.command.words.length)
      if (isLiteral && !this.command.words.includes(each)) (this.command.literal ??= new Set()).add(each)
      else if (!isLiteral) this.command.literal?.delete(each)
      this.command.words.push(each)
      if (isBare && each.includes('$') && !/[(`]/.test(each)) (this.command.split ??= new Set()).add(each)
    }
  }

  /** A word such as `{src,test}/a.ts`, once for each of its choices. */
  private withChoices(word: string): readonly string[] {
    this.allowance.spend('word')
    this.allowance.spend('wordCharacter', word.length)
    for (const { 0: group, index } of word.matchAll(/(?<!\$)\{[^{}]*\}/g)) {
      if (!group.includes(',')) continue
      const choices = group.slice(1, -1).split(',')
      this.allowance.spend('word', choices.length)
      const end = word.slice(index + group.length)
      return choices.flatMap(choice => this.withChoices(word.slice(0, index) + choice + end))
    }
    return [word]
  }

  /** Takes a word by which the shell joins commands. */
  private keyword(word: string): boolean {
    switch (word) {
      case 'then':
      case 'elif':
      case 'else':
      case 'do':
      case '!':
      case 'coproc':
        return true
      case 'time':
        this.skips(/[ \t]+-p(?=[ \t])/y)
        return true
      case 'function':
        this.named = this.take(/[ \t]+[^\s;&|<>()]+/y).trim()
        return true
      case 'if':
      case 'while':
      case 'until':
      case '{':
        this.openBlock()
        return true
      case 'fi':
      case 'done':
      case 'esac':
      case '}':
        if (this.block.outer) this.block = this.block.outer
        else this.unmatched(this.at - word.length)
        return true
      case 'for':
      case 'select':
        this.openBlock()
        if (this.skips(/[ \t]*\(\(/y)) this.calculation()
        else {
          const [, variable, list] = /(\w+)(\s+in)?/.exec(this.take(/[ \t]+\w+(?:\s+in(?![^\s;]))?/y)) ?? []
          if (variable === undefined) return true
          this.command.words.push('echo')
          this.command.sets = variable
          if (list) return true
          // It goes through the arguments, and "do" may follow at once.
          this.command.words.push('$@')
          this.endCommand()
        }
        return true
      case 'case':
        this.openBlock(true)
        this.skips(/[ \t]+/y)
        this.command.words.push('echo', this.word())
        this.skips(/\s+in(?!\S)/y)
        this.endCommand()
        this.casePattern()
        return true
      case '[[':
        this.test()
        return true
      default:
        return false
    }
  }

  private openBlock(isCase = false): void {
    const { block } = this
    this.block = { outer: block, isCase, input: block.piped, piped: block.piped, start: this.list.length }
  }

  /** Passes over the patterns before a case's next commands. */
  private casePattern(): void {
    this.skips(/(?:\s|#[^\n]*)+/y)
    if (this.sees(/esac(?![^\s;&|<>()])/y)) return
    this.skips(/\(/y)
    this.brackets()
  }

  /** Reads a test in double brackets, in which no sign joins commands or names a file. */
  private test(): void {
    const from = this.at
    const { words } = this.command
    words.push('[')
    while (this.at < this.text.length) {
      if (this.skips(/[\s()<>|&;]+/y)) continue
      words.push(this.word())
      if (words.at(-1) === ']]') return
    }
    this.unmatched(from)
  }

  private redirect(): void {
    this.allowance.spend('word')
    const { command } = this
    const sign = this.take(/&?>>?(?:[|&]|!(?=[ \t]))?|<<<|<<-?|<[>&]?/y)
    // Another name for an open file, as in "2>&1", "<&3" and ">&-".
    if (sign.endsWith('&') && this.skips(/\d+-?|-/y)) return
    this.skips(/(?:[ \t]|\\\n)+/y)
    const from = this.at
    const word = this.word()
    if (this.at === from || sign === '<&') return
    if (sign === '<<<') command.heredoc = word
    else if (sign === '<') (command.inputs ??= []).push(word)
    else if (sign === '<<' || sign === '<<-') {
      const literal = word !== this.text.slice(from, this.at)
      this.heredocs.push({ command, tag: word, tabs: sign === '<<-', literal })
      command.heredoc = ''
    } else command.redirects.push(word)
    if (sign.includes('>>')) this.appending.add(command)
  }

  /** Reads the bodies of the heredocs that the last line began. They are data, but for what the shell puts in. */
  private heredocBodies(): void {
    for (const { command, tag, tabs, literal } of this.heredocs.splice(0)) {
      const body = this.heredocBody(tag, tabs)
      command.heredoc = body
      if (literal) continue
      const here = this.command
      this.command = command
      this.within(body, () => this.quoted(''))
      this.command = here
    }
  }

  private heredocBody(tag: string, tabs: boolean): string {
    const from = this.at
    while (this.at < this.text.length) {
      const start = this.at
      if (tabs) this.take(/\t+/y)
      const line = this.take(/[^\n]*/y)
      // The end tag may share its line with the bracket that closes the command.
      const isLast = line === tag || (this.depth > 0 && line.startsWith(`${tag})`))
      this.at += 1
      if (!isLast) continue
      if (line !== tag) this.at -= 1 + line.length - tag.length
      return this.text.slice(from, Math.max(from, start - 1))
    }
    return this.text.slice(from)
  }
}
