/** One tool call of a program, put together from all that its updates and its request for permission tell. */
import { resolve } from 'node:path'
import { unique } from '../../../../shared/basics/lists'
import { fieldsOf, isRecord, isText } from '../../../../shared/basics/shapes'
import { resultText } from '../../../../shared/chat/toolSummaries'
import { entriesOf, textOf } from '../../../runtimes/acp/protocol'
import { commandText, hasCommand } from '../../../steps/commandLine/commandText'

type Fields = Readonly<Record<string, unknown>>

type Diff = { readonly path: string; readonly oldText?: string; readonly newText?: string }

type ServerCall = { readonly server: string; readonly tool: string; readonly input: Fields }

/** More than the chat shows, so that the end of a check's output still tells its runs apart. */
const MOST_PRINTED = 200_000

export class AcpCall {
  readonly id: string
  title: string | undefined
  kind: string | undefined
  status: string | undefined
  input: Fields | undefined
  diffs: readonly Diff[] = []

  /** Its line is in the chat. */
  isShown = false
  /** Its command is in the list of commands. */
  isLogged = false
  /** It is being judged, or was refused: its files are still the person's. */
  isHeld = false
  /** The files that were copied for it while it may have been writing them already. */
  readonly copiedLate = new Set<string>()

  readonly #folder: string
  readonly #ended = new AbortController()
  #firstTitle: string | undefined
  #named: Fields = {}
  #locations: readonly string[] = []
  #said = ''
  #printed = ''
  #isAnnouncedEmpty = false
  #onInput: (() => void)[] = []

  /** Paths that aren't whole lead on from the folder. */
  constructor(id: string, folder: string) {
    this.id = id
    this.#folder = folder
  }

  /** Takes an update. */
  update(update: Fields): void {
    const { status, rawInput, rawOutput, content, _meta: meta } = update
    this.tell(update)
    this.status = textOf(status) ?? this.status
    this.#printed = (this.#printed + terminalOutput(meta)).slice(0, MOST_PRINTED)
    this.#said = entriesOf(content).flatMap(contentLine).join('\n') || rawText(rawOutput) || this.#said
    this.#isAnnouncedEmpty = this.status === 'pending' && isRecord(rawInput) && isBlank(rawInput)
    if (!this.#isAnnouncedEmpty) for (const goOn of this.#onInput.splice(0)) goOn()
    if (this.isDone) this.#ended.abort()
  }

  /** Takes what a request for permission says of the call. It adds to what is known, and takes nothing back. */
  tell({ title, kind, rawInput, locations, content, _meta: meta }: Fields): void {
    this.title = textOf(title) || this.title
    this.#firstTitle ??= this.title
    if (isText(kind) && (kind !== 'other' || !this.kind)) this.kind = kind
    if (isRecord(rawInput)) this.input = { ...this.input, ...rawInput }
    this.#named = { ...this.#named, ...fieldsOf(fieldsOf(fieldsOf(meta)['gemini-cli']).mcp) }
    const diffs = entriesOf(content).flatMap(({ type, path, oldText, newText }) =>
      type === 'diff' && isText(path)
        ? { path: this.#whole(path), oldText: textOf(oldText), newText: textOf(newText) }
        : [],
    )
    if (diffs.length) this.diffs = diffs
    const paths = entriesOf(locations).flatMap(({ path }) => (isText(path) ? this.#whole(path) : []))
    this.#locations = unique([...this.#locations, ...paths, ...diffs.map(({ path }) => path)])
  }

  /** Completes when its input is known, or after a time. OpenCode may ask before it tells what it asks about. */
  async untilToldInput(limitMs: number): Promise<void> {
    if (!this.#isAnnouncedEmpty) return
    await new Promise<void>(goOn => {
      this.#onInput.push(goOn)
      setTimeout(goOn, limitMs).unref()
    })
  }

  get isDone(): boolean {
    return this.status === 'completed' || this.status === 'failed'
  }

  /** Fires when it is done, which includes that the program gave up on it. */
  get ended(): AbortSignal {
    return this.#ended.signal
  }

  get isChange(): boolean {
    return this.kind === 'edit' || this.kind === 'delete' || this.kind === 'move'
  }

  /** The places it names. OpenCode adds the folder of a file outside the project, which the call leaves alone. */
  get paths(): readonly string[] {
    const own = this.#locations.filter(path => path !== this.input?.parentDir)
    return own.length ? own : this.#locations
  }

  /** The folder that its command runs in, where it says. */
  get startsIn(): string | undefined {
    const folder = textOf(this.input?.workdir ?? this.input?.cwd)
    return folder && this.#whole(folder)
  }

  /** Its command as one line. Gemini CLI has that only in the title. */
  get command(): string | undefined {
    if (this.input && hasCommand(this.input)) return commandText(this.input.command)
    return this.kind === 'execute' && !this.serverCall && !this.#isAnnouncedEmpty ? this.title : undefined
  }

  /** The tool server's tool that it calls. The model writes inputs and most titles, so each form must fit exactly. */
  get serverCall(): ServerCall | undefined {
    const { input = {}, kind = 'other' } = this
    const title = this.#firstTitle
    const { serverName, toolName, server = serverName, tool = toolName } = this.#named
    if (isText(server) && isText(tool)) return { server, tool, input }
    if (kind !== 'execute' && kind !== 'other') return undefined
    if (isText(input.server) && isText(input.tool)) {
      const named = { server: input.server, tool: input.tool }
      const isTitled = !title || (title.includes(named.server) && title.includes(named.tool))
      if (isTitled) return { ...named, input: isRecord(input.arguments) ? input.arguments : input }
    }
    const [, own, joint, name] = /^(workspace|codenav|office|browser)(: |_)(\w+)$/.exec(title ?? '') ?? []
    return own && name && (joint === ': ' || kind === 'other')
      ? { server: own, tool: name, input }
      : undefined
  }

  get output(): string {
    return this.#printed || this.#said || this.diffs.map(({ path }) => `Edited ${path}`).join('\n')
  }

  /** What tells it from other calls, and makes it the same as one that is repeated. */
  get loopKey(): string {
    const edits = this.input ? undefined : { paths: this.paths, diffs: this.diffs }
    return `${this.kind ?? 'tool'} ${JSON.stringify({ ...this.input, ...edits, title: this.#firstTitle })}`
  }

  #whole(path: string): string {
    return resolve(this.#folder, path)
  }
}

const isBlank = (input: Fields): boolean => Object.keys(input).every(name => name === 'cwd')

const contentLine = ({ type, content, path }: Fields): string | readonly string[] => {
  if (type === 'diff') return `Edited ${textOf(path) ?? ''}`
  return type === 'content' ? (textOf(fieldsOf(content).text) ?? '') : []
}

/** Codex has a command's output only here, and that of a tool server only in the raw output. */
const terminalOutput = (meta: unknown): string =>
  textOf(fieldsOf(fieldsOf(meta).terminal_output_delta).data) ?? ''

const rawText = (raw: unknown): string => {
  const { output, formatted_output, result, error } = fieldsOf(raw)
  const said = [raw, output, formatted_output, error, fieldsOf(error).message].find(isText)
  return said ?? resultText(fieldsOf(result).content)
}
