import type { Allowance } from './allowance'

/** How many quotes and brackets may stand within each other. */
const DEEPEST = 40

/** What closes inserted commands; the end of the text when nothing does. */
export type Closer = ')' | ''

/**
 * The half of the shell reader that knows quotes, escapes and what the shell puts into words. It reads from start
 * to end and never goes back, so that the time it takes grows with the text and no faster.
 */
export abstract class WordReader {
  protected text: string
  protected at = 0
  /** How many quotes and brackets are open here. */
  protected depth = 0
  /** The text from the first quote or bracket on that has no partner. */
  protected unpaired: string | undefined
  protected readonly allowance: Allowance

  constructor(text: string, allowance: Allowance) {
    this.text = text
    this.allowance = allowance
  }

  /** Reads commands that the line runs on the way, up to what closes them. The sign says what becomes of the output. */
  protected abstract insertedCommands(sign: string, closer: Closer): void

  /** Reads a word and gives it without quotes and escapes. What is put in as the line runs stays as it is written. */
  protected word(): string {
    let word = ''
    for (;;) {
      word += this.take(/[^ \t\n\\'"`$;&|<>()]+/y)
      const from = this.at
      const char = this.text[from]
      if (char === undefined) return word
      if ('\\\'"`$'.includes(char)) {
        word += this.piece(char)
        continue
      }
      // The last of these is how another shell writes the first.
      if (this.skips(/[<>]\(/y) || (word === '=' && this.skips(/\(/y))) {
        this.deeper(() => this.insertedCommands(char, ')'))
      } else if (word && !this.sees(/\([ \t]*\)/y) && this.skips(/\(/y)) {
        this.allowance.spend('character', word.length)
        if (/^\w+\+?=$/.test(word)) this.deeper(() => this.listedWords())
        // A pattern for the names of files.
        else this.brackets()
      } else return word
      word += this.text.slice(from, this.at)
    }
  }

  /** Reads the words of a variable's list up to its closing bracket. */
  private listedWords(): void {
    const from = this.at
    while (!this.skips(/\)/y)) {
      if (this.at >= this.text.length) return this.unmatched(from)
      // Any sign that ends a word has no meaning here.
      if (!this.skips(/(?:[ \t\n]|#[^\n]*)+/y) && !this.word()) this.skips(/[;&|<>()]/y)
    }
  }

  /** Reads on to the bracket that closes the one before, through all that stands between. */
  protected brackets(plain = /[^()\\'"`$]+/y): void {
    const from = this.at
    for (let open = 1; open > 0;) {
      this.skips(plain)
      const char = this.text[this.at]
      if (char === undefined) return this.unmatched(from)
      if (char === '(' || char === ')') {
        open += char === '(' ? 1 : -1
        this.at += 1
      } else this.piece(char)
    }
  }

  /** Reads on to the two brackets that close a calculation, in which single quotes keep nothing from being run. */
  protected calculation(): void {
    const from = this.at
    this.brackets(/[^()\\"`$]+/y)
    // Otherwise it was none, but commands in two pairs of brackets.
    if (!this.skips(/\)/y)) this.unmatched(from)
  }

  /** Reads on to the closing double quote, or through all there is, and gives the text without escapes. */
  protected quoted(closer: '"' | ''): string {
    const from = this.at
    let text = ''
    for (;;) {
      text += this.take(closer ? /[^"\\`$]+/y : /[^\\`$]+/y)
      const char = this.text[this.at]
      if (char === undefined) {
        if (closer) this.unmatched(from)
        return text
      }
      if (char === closer) {
        this.at += 1
        return text
      }
      // Before any other sign, a backslash in quotes stands for itself.
      if (char === '\\')
        text += this.take(/\\[$`"\\\n]?/y)
          .replace(/^\\(?=[^])/, '')
          .replace('\n', '')
      else text += this.insertion(char, true)
    }
  }

  /** Reads one piece of a word that begins with a sign of its own. */
  private piece(sign: string): string {
    switch (sign) {
      case '\\': {
        const escaped = this.take(/\\[^]?/y)
        return escaped === '\\\n' ? '' : escaped.slice(1) || escaped
      }
      case "'":
        return this.upTo("'", this.text.indexOf("'", this.at + 1))
      case '"': {
        let text = ''
        this.at += 1
        this.deeper(() => {
          text = this.quoted('"')
        })
        return text
      }
      default:
        return this.insertion(sign, false)
    }
  }

  /** Reads what begins with a "$" or a backquote. */
  private insertion(sign: string, inQuotes: boolean): string {
    const from = this.at
    if (sign === '`') {
      const code = this.upTo(sign, this.closing(sign))
      const unescaped = code.replaceAll(inQuotes ? /\\([`\\$"])/g : /\\([`\\$])/g, '$1')
      this.deeper(() => this.within(unescaped, () => this.insertedCommands(sign, '')))
    } else if (this.skips(/\$\(\(/y)) this.deeper(() => this.calculation())
    else if (this.skips(/\$\(/y)) this.deeper(() => this.insertedCommands(sign, ')'))
    else if (this.skips(/\$\{/y)) this.deeper(() => this.parameter(inQuotes))
    else {
      this.at += 1
      if (!inQuotes && this.sees(/'/y)) return decoded(this.upTo("'", this.closing("'")))
      // A text in quotes that may be translated.
      if (!inQuotes && this.sees(/"/y)) return ''
    }
    return this.text.slice(from, this.at)
  }

  /** Reads on to the brace that closes a variable's name and what is done with its value. */
  private parameter(inQuotes: boolean): void {
    const from = this.at
    // Newer shells run what stands here as commands.
    if (this.sees(/[\s|]/y)) this.unmatched(from)
    const isNumber = this.sees(/[!#]?\w+(?:\[|:(?![-=+?]))/y)
    for (;;) {
      this.take(inQuotes || isNumber ? /[^}\\"`$]+/y : /[^}\\'"`$]+/y)
      const char = this.text[this.at]
      if (char === undefined) return this.unmatched(from)
      if (this.skips(/\}/y)) {
        // This runs what stands in the value.
        if (this.text.startsWith('@P', this.at - 3)) this.unmatched(from)
        return
      }
      this.piece(char)
    }
  }

  /** Takes the text between the sign here and the same sign at `end`, which is -1 when there is none. */
  private upTo(sign: string, end: number): string {
    const from = this.at + sign.length
    if (end < 0) this.unmatched(this.at)
    this.at = end < 0 ? this.text.length : end + sign.length
    return this.text.slice(from, end < 0 ? undefined : end)
  }

  /** Where the sign here comes again without a backslash before it. */
  private closing(sign: string): number {
    for (let at = this.at + 1; at < this.text.length; at += 1) {
      if (this.text[at] === sign) return at
      if (this.text[at] !== '\\') continue
      this.allowance.spend('word')
      at += 1
    }
    return -1
  }

  /** Takes what matches here. All patterns are sticky. */
  protected take(pattern: RegExp): string {
    const from = this.at
    return this.skips(pattern) ? this.text.slice(from, this.at) : ''
  }

  /** Passes over what matches here, and tells whether there was anything. */
  protected skips(pattern: RegExp): boolean {
    const from = this.at
    if (this.sees(pattern)) this.at = pattern.lastIndex
    return this.at > from
  }

  protected sees(pattern: RegExp): boolean {
    this.allowance.spend('glance')
    pattern.lastIndex = this.at
    return pattern.test(this.text)
  }

  /** Reads another text, then goes on in this one. */
  protected within(text: string, read: () => void): void {
    const { text: outer, at } = this
    this.allowance.spend('character', text.length)
    this.text = text
    this.at = 0
    read()
    this.text = outer
    this.at = at
  }

  protected deeper(read: () => void): void {
    this.allowance.spend('word')
    this.depth += 1
    if (this.depth > DEEPEST) this.allowance.giveUp()
    read()
    this.depth -= 1
  }

  /** Something that was opened here isn't closed, or the other way round: the shell may read on in another way. */
  protected unmatched(from: number): void {
    this.unpaired ??= this.text.slice(from)
  }
}

const NAMED: ReadonlyMap<string, string> = new Map([
  ['n', '\n'],
  ['t', '\t'],
  ['r', '\r'],
])

/** The text of `$'…'`, in which signs may be written by their numbers. */
const decoded = (text: string) =>
  text.replaceAll(
    /\\(?:x([\da-f]{1,2})|u([\da-f]{1,4})|([0-7]{1,3})|([^]))/gi,
    (_, hex?: string, unicode?: string, octal?: string, sign = '') =>
      hex || unicode || octal
        ? String.fromCharCode(octal ? parseInt(octal, 8) : parseInt(hex ?? unicode ?? '', 16))
        : (NAMED.get(sign) ?? sign),
  )
