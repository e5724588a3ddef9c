/** A step that an agent asks leave for, explained to an owner who isn't technical. */
import { SYSTEM } from '../app/systemWords'
import { isText } from '../basics/shapes'
import { andList, andMore, capitalized, quoted } from '../basics/words'
import {
  connectedHosts,
  firstCommand,
  ofOther,
  permissionWhat,
  plainFolder,
  plainPlace,
  whatRuns,
} from './askWords'
import { CLIPBOARD, ORIGIN, type PermissionRequest, type StepRisk, UNSAVED } from './permissions'
import { webAddress } from './webHosts'

/**
 * The texts shown with an ask. The first three are sentences in plain words, and the last is left
 * untranslated so that it can be compared with them.
 */
type StepExplanation = {
  readonly what: string
  readonly why: string
  /** What happens when the owner refuses. */
  readonly ifNo: string
  /** The step as it came. */
  readonly exact: string
}

/** The ask as a statement: "Mika wants to install pandoc, a document converter". */
export const permissionTitle = (request: PermissionRequest, name: string): string => {
  // The merge has to be looked for before namedWhat, which would already answer with “send
  // something to GitHub”. When none of the three finds a name, permissionWhat gets undefined and
  // words the step without one.
  const named = madeFolder(request) ?? mergedPulls(request) ?? namedWhat(request.risk, targetOf(request))
  const { what } = permissionWhat(request, named)
  return `${name} wants to ${what.replace(/ for the job$/, '')}`
}

export const stepExplain = (request: PermissionRequest, name: string): StepExplanation => {
  const { job, reason = '' } = request
  // The closing dots and blanks go because a full stop is added below: “Needed for the PDF... ”
  // becomes “Needed for the PDF”. A reason made only of these becomes empty and adds no sentence.
  const said = reason.trim().replace(/[.\s]+$/, '')
  // A step without a risk that changes what runs is told by changesOf alone, or the same thing
  // would be said twice. Parts that don't apply are false, undefined or empty, and the filter
  // drops them before the rest is joined.
  return {
    what: [
      (request.risk || !request.changesWhatRuns) && whatOf(request),
      mergedPulls(request) && 'Programs that came with it then count as your own, and the team may run them.',
      request.changesWhatRuns && changesOf(request),
      lossOf(request),
    ]
      .filter(Boolean)
      .join(' '),
    why:
      (job ? `It's part of the job “${job}”.` : "It's part of what the team is working on.") +
      (said && ` ${name} says: ${said}.`),
    ifNo: `${name} will carry on without it or ask you another way.`,
    exact: exactStep(request),
  }
}

/** How many files are named. */
const NAMED = 3

/** What can't be undone after the step; nothing for most steps. */
export const lossOf = ({ losesFiles = [] }: Pick<PermissionRequest, 'losesFiles'>): string => {
  // With four lost files the first three are named and “other files” stands for the fourth; with
  // three, all are named.
  const named = losesFiles.slice(0, NAMED).map(quoted)
  const all = andList(losesFiles.length > NAMED ? [...named, 'other files'] : named)
  return all && `Afterwards nothing here brings ${all} back.`
}

const changesOf = (request: PermissionRequest): string => {
  // When the input amounts to a list of online services, their hosts are told. Otherwise the owner
  // is asked to look at what is written, which is why exactStep adds that text.
  const hosts = connectedHosts(request.input)
  return hosts
    ? `Connect your agents to ${andList(hosts)}. Every agent calls there from its next turn on, and sends it what it asks for.`
    : `Change a file or a setting that decides ${whatRuns(request)}. Look at what is written, and say yes only if you know what it is for.`
}

/** The step as it came. Of a file that decides what runs, what is written counts more than its name. */
export const exactStep = ({
  toolName,
  input,
  changesWhatRuns,
}: Pick<PermissionRequest, 'toolName' | 'input' | 'changesWhatRuns'>): string => {
  // The first text that isn't empty wins, so the order matters: a command comes before an address
  // or a file's name.
  const name = [commandOf(input), input.url, input.file_path, input.notebook_path].find(
    (text): text is string => isText(text) && text !== '',
  )
  const whole = (): string => JSON.stringify(input, null, 2)
  if (name === undefined) return `${toolName}\n${whole()}`
  // A command already shows all that it does, so nothing is added to it even when it changes what
  // runs.
  if (!changesWhatRuns || name === commandOf(input)) return name
  // A tool that writes a whole file has “content”, and one that replaces a passage has
  // “new_string”. An input with neither, such as a list of edits, is shown whole.
  const written = [input.content, input.new_string].find(isText)
  return `${name}\n\n${written ?? whole()}`
}

/**
 * A list such as ["ls", "-l"] becomes “ls -l”. Other values come back as they are and may be no
 * text at all, so callers check before they search in them.
 */
const commandOf = ({ command }: PermissionRequest['input']) =>
  Array.isArray(command) ? command.join(' ') : command

/**
 * With further places the result is a joined phrase, which no longer equals ORIGIN or “GitHub”.
 * Checks for those values then fail, and the wording for a sole destination isn't used. Without
 * them “origin” stays as it is, so that the callers can recognise it.
 */
const targetOf = ({ target = '', alsoTo }: PermissionRequest) =>
  alsoTo
    ? andMore([target, ...alsoTo].map(place => (place === ORIGIN ? "the work's online copy" : place)))
    : target.trim()

/** The target of code that is fetched and run at once. */
const THE_WEB = 'the web'

/** What a tool is. */
const TOOL_KIND = new Map([
  ['pandoc', 'a document converter'],
  ['ffmpeg', 'an audio and video tool'],
  ['imagemagick', 'a picture converter'],
  ['poppler', 'a PDF reader'],
  ['qpdf', 'a PDF tool'],
  ['ghostscript', 'a PDF tool'],
  ['libreoffice', 'an office suite'],
  ['wkhtmltopdf', 'a web page to PDF converter'],
  ['yt-dlp', 'a video downloader'],
  ['jq', 'a data file reader'],
  ['openpyxl', 'a spreadsheet tool'],
  ['pandas', 'a table of data tool'],
  ['requests', 'a web download helper'],
  ['playwright', 'a browser helper'],
])

/** And what it is for. */
const TOOL_USES = new Map([
  ['pandoc', 'used to turn documents into other formats, like PDF or Word'],
  ['ffmpeg', 'used to work with audio and video files'],
  ['imagemagick', 'used to resize and convert pictures'],
  ['poppler', 'used to read and split PDF files'],
  ['qpdf', 'used to work with PDF files'],
  ['ghostscript', 'used to work with PDF files'],
  ['libreoffice', 'an office suite, used to open and convert documents and spreadsheets'],
  ['wkhtmltopdf', 'used to turn web pages into PDFs'],
  ['yt-dlp', 'used to download videos'],
  ['jq', 'used to read data files'],
  ['python', 'a programming language'],
  ['node', 'a programming language'],
  ['openpyxl', 'used to read and write spreadsheets'],
  ['pandas', 'used to work with tables of data'],
  ['requests', 'used to fetch things from the web'],
  ['playwright', 'used to drive a web browser'],
])

/** An owner has never heard of git's name for it. */
const ONLINE_COPY = 'its online copy'

/** What the step wants, where its target can be named. */
const namedWhat = (risk: StepRisk | undefined, target: string): string | undefined => {
  // Without a target there is nothing to name, and undefined leaves the wording to permissionWhat.
  if (!target) return undefined
  switch (risk) {
    case 'admin':
      return AS_ADMINISTRATOR.test(target) ? `act as this ${SYSTEM.computer}'s administrator` : undefined
    case 'delete':
      return target === UNSAVED ? `throw away ${UNSAVED}` : undefined
    case 'install': {
      // This comes before the lookup of tools, or “requirements.txt” would be told as a tool of
      // that name.
      const own = projectPackages(target)
      if (own) return `install ${own}`
      if (target === THE_WEB) return undefined
      // Only the host is told of an address. If webAddress finds none, the target is named as it
      // stands.
      const from = /^https?:/i.test(target) && webAddress(target)?.host
      if (from) return `install a tool from ${from}`
      // The lookup is in lower case, but the title keeps the spelling of the request: “Pandoc”
      // stays “Pandoc, a document converter”.
      const kind = TOOL_KIND.get(target.toLowerCase())
      return `install ${target}${kind ? `, ${kind}` : ''}`
    }
    case 'send':
      return target === ORIGIN ? `send the work to ${ONLINE_COPY}` : `send something to ${target}`
    case 'spend':
      return `pay for something on ${target}`
    case 'form':
      return `fill in a form on ${target}`
    case 'signin':
      return target === CLIPBOARD ? `read ${CLIPBOARD}` : `sign in to ${target}`
    case 'brought':
      return `run programs that came with ${broughtBy(target)}`
    // Steps that are “outside”, “read” or “unchecked”, and those without a risk, get no name here.
    default:
      return undefined
  }
}

/**
 * Matches whole words only, so the “su” in “resume” doesn't count. The title and the explanation
 * both use it, which keeps them in agreement on whether a step acts as the administrator.
 */
const AS_ADMINISTRATOR = /\b(?:sudo|doas|su)\b/

/** What the project itself names or holds, in the place of a tool's name. */
const projectPackages = (target: string): string | undefined => {
  // A single word that ends in .txt or .in counts as a list of packages.
  if (/^\S+\.(?:txt|in)$/.test(target)) return `the packages that ${target} lists`
  // Takes “.”, “..”, “./tool” and “.[dev]”, but not “.venv”, as the dots must be followed by a
  // slash, a bracket or the end.
  return /^\.{1,2}(?:$|[/[])/.test(target) ? "this project's own program" : undefined
}

/** What git does that puts a copy of a repository outside the business's folder. */
const madeFolder = (request: PermissionRequest): string | undefined => {
  const { risk, input } = request
  const command = commandOf(input)
  // The pattern stops at a line break, “;”, “&” or “|”, so “git” and “clone” have to be in the
  // same command. plainPlace speaks of a file, but a clone or a worktree makes a folder, hence the
  // replacement.
  return risk === 'outside' && isText(command) && /\bgit\b[^\n;&|]*\b(?:clone|worktree add)\b/.test(command)
    ? `make ${plainPlace(targetOf(request)).replace(/^a file/, 'a folder')}`
    : undefined
}

/** What a step merges on GitHub, if it sends nothing anywhere else. */
const mergedPulls = (request: PermissionRequest): string | undefined => {
  // This is false unless GitHub is the sole destination, and the check for text below then leaves
  // the list of merges empty.
  const command = request.risk === 'send' && targetOf(request) === 'GitHub' && commandOf(request.input)
  const merges = isText(command) ? [...command.matchAll(MERGES)] : []
  // A merge whose number can't be told for sure is still counted, as “a pull request”.
  const pulls = merges.map(([, number]) => (number ? `pull request ${number}` : 'a pull request'))
  return pulls.length ? `merge ${andList(pulls)} on GitHub` : undefined
}

/** With the pull request's number, where no option before it could have that as its value. */
const MERGES =
  /\bgh (?:-R \S+ )?pr merge\b(?: --?(?:[dmrs]|admin|auto|delete-branch|merge|rebase|squash)\b)*(?: (\d+)(?![^\s;&|)]))?/g

/** Where a folder was copied from, or else the folder. */
const broughtBy = (target: string): string =>
  /^(?:[a-z]:)?[\\/]/i.test(target) ? plainFolder(target) : target || 'this folder'

const whatOf = (request: PermissionRequest): string => {
  const { toolName, risk, program, page } = request
  const target = targetOf(request)
  // Handled before the table of risks, whose wording for “spend” doesn't mention the page. The
  // tool's name tells typing from pressing.
  if (risk === 'spend' && page !== undefined) {
    return toolName.includes('type')
      ? `Type into a page on ${page} that looks like a checkout (card or payment details), which may pay for something.`
      : `Press ${target ? `“${target}”` : 'a button'} on a page on ${page} that looks like a checkout, which may pay for something.`
  }
  const what = risk ? RISK_DOES[risk](target, request) : `${capitalized(permissionWhat(request).what)}.`
  // An empty program must get past this check, as it stands for code written into the step. The
  // wording for “unchecked” already names the program, so wrapping it would name it twice.
  if (program === undefined || risk === 'unchecked') return what
  const runs = program ? programWords(program) : 'a short program written into the step'
  // Where PROGRAM_DOES has no entry, as for “read”, the full sentence is reused: its first letter
  // is made small and its last full stop cut, since the line below adds one.
  const does = (risk && PROGRAM_DOES[risk]?.(target)) ?? `${what.charAt(0).toLowerCase()}${what.slice(1, -1)}`
  return `Run ${runs}, which would ${does}.`
}

/** Some have no name of their own, such as "the “build” script". */
const isDescribed = (program: string) => program.startsWith('the ')

const programWords = (program: string) => (isDescribed(program) ? program : `the program ${program}`)

/** What a step of each kind does, by its target if it has one. */
const RISK_DOES: Readonly<Record<StepRisk, (target: string, request: PermissionRequest) => string>> = {
  install: target => installs(target),
  // The command is held back when there are more destinations, so that sends can't call the step a
  // mere copy of the work.
  send: (target, { input, alsoTo }) => sends(target, alsoTo ? undefined : commandOf(input)),
  // Uses madeFolder as the title does, so both speak of a new folder for a clone.
  outside: (target, request) =>
    `${capitalized(madeFolder(request) ?? `change ${target ? plainPlace(target) : "a file outside this business's folder"}`)}.`,
  delete: target =>
    target === UNSAVED
      ? `Throw away ${UNSAVED}. Nothing brings them back.`
      : `Delete many files at once${target && ` (${target})`}.`,
  admin: target =>
    AS_ADMINISTRATOR.test(target)
      ? `Run a command as this ${SYSTEM.computer}'s administrator, who may see and change everything on it, not just the business's files.`
      : `Change a setting on this ${SYSTEM.computer} itself, which needs an administrator, not just the business's files.`,
  form: () => "Type into a form on a website, which may send what's typed to that site.",
  signin: target =>
    target === CLIPBOARD
      ? 'Read what you copied last, which may be a password.'
      : `Sign in to an account${target && ` (${target})`}.`,
  // A step with a command uses a service, such as terraform; one without is taken as a press of
  // the button that the target names.
  spend: (target, { input }) => {
    if (!target) return 'Pay for something.'
    return `${commandOf(input) ? `Use ${target}` : `Press “${target}”`}, which may pay for something.`
  },
  // Only a step with a known folder says that the leave lasts.
  read: (target, { isOtherProject }) =>
    target
      ? `Read files ${isOtherProject ? ofOther(target) : `in ${plainFolder(target)}, outside your business's folder`}. If you say yes, the team may read that folder for this business from now on.`
      : "Read files outside your business's folder.",
  brought: target =>
    `Run programs that came with ${broughtBy(target)}, and that you may not have written. They can do all that you can do on this ${SYSTEM.computer}. If you say yes, the team may run them from now on.`,
  // The target is the cause here, not a place: “it is too long” goes after the colon. A described
  // program such as “the “release” script” needs “which”, a plain name “a program called a.py
  // that”.
  unchecked: (target, { program }) =>
    `Run ${program && isDescribed(program) ? `${program}, which` : `a program${program ? ` called ${program}` : ''} that`} couldn't be checked first${target && `: ${target}`}. It could do anything a program can, like sending things or changing files.`,
}

/** The same of a program that the step runs; reads on after "would". */
const PROGRAM_DOES: Readonly<Partial<Record<StepRisk, (target: string) => string>>> = {
  // These texts start small and have no full stop, because whatOf puts them in the middle of its
  // sentence.
  send: target => {
    if (!target) return "send something outside your business, to a place it doesn't name"
    if (target === ORIGIN) return `send the work to ${ONLINE_COPY}`
    return `send ${isMailAddress(target) ? 'an email' : 'something'} to ${target}, outside your business`
  },
  spend: target => (target ? `use ${target} to take or make a payment` : 'take or make a payment'),
  form: target => `fill in a form on ${target || 'a website'} by itself`,
  delete: () => 'delete many files at once',
  outside: target => `change ${target ? plainPlace(target) : "files outside this business's folder"}`,
  // Code fetched and run at once may install nothing, so it is told as running code.
  install: target =>
    target === THE_WEB ? 'run code straight from the web' : `install software on this ${SYSTEM.computer}`,
  admin: () => `change a setting on this ${SYSTEM.computer} itself`,
  signin: target =>
    target === CLIPBOARD
      ? 'read what you copied last, which may be a password'
      : 'use saved passwords or sign in to an account',
}

const installs = (target: string) => {
  const own = projectPackages(target)
  if (own) return `Install ${own} on this ${SYSTEM.computer}.`
  // Only the first word is searched for an address or a tool's name.
  const [first = ''] = target.split(/\s+/)
  const address = /^https?:\/\//i.test(first) ? webAddress(first) : undefined
  // Of a package with its version, such as "requests==2.31".
  const tool = address || target === THE_WEB ? '' : first.replace(/[@=<>].*/s, '').replace(/.*\//s, '')
  // The name is empty for an address, for “the web” and for a scoped package, whose “@” comes
  // first. These are told by where they come from instead.
  if (tool) {
    const use = TOOL_USES.get(tool.toLowerCase())
    return `Install a tool called ${tool} on this ${SYSTEM.computer}${use ? `, ${use}` : ''}.`
  }
  const from = address?.host ?? target.replace(/\/.*/s, '')
  return `Install a tool${from && ` from ${from}`} on this ${SYSTEM.computer}.`
}

const sends = (target: string, command: unknown) => {
  // Mail is checked first, so an address is told as an email whatever the command is.
  if (isMailAddress(target)) return `Send an email to ${target}, outside your business.`
  // Only git's own commands count as copying the work. “gh pr merge 2” doesn't match, because “gh”
  // isn't “git”, and reads “Send something to GitHub”.
  if (isText(command) && /^git\b/.test(firstCommand(command)[0] ?? '')) {
    return `Copy the work to ${target && target !== ORIGIN ? target : ONLINE_COPY}, outside this ${SYSTEM.computer}.`
  }
  return target
    ? `Send something to ${target}, outside your business.`
    : 'Send a message to an address outside your business.'
}

/** The address of a repository may have an "@", too: "git@example.com:shop/site.git". */
const isMailAddress = (target: string) => target.includes('@') && !/[:/\s]/.test(target)
