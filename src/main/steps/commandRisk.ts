/** What one simple command would do that needs the person, told by its program and its arguments alone. */
import { CLIPBOARD, UNSAVED } from '../../shared/permissions/permissions'
import { withoutSignIns } from '../../shared/permissions/webHosts'
import { argumentRequest } from './argumentRequests'
import { findsBuilt, isBuilt } from './places/builtFiles'
import { changedPaths } from './places/changedPaths'
import { isAdministration } from './commandLine/administration'
import { commandWords, programName } from './commandLine/commandWords'
import { gitSubcommand } from './commandLine/gitSubcommand'
import type { SimpleCommand } from './commandLine/shellCommands'
import { sshCall } from './commandLine/sshCall'
import { databaseRisk } from './databaseRequest'
import { readsGitHub } from './gitHubReads'
import { feedsContents } from './insertedContents'
import { holdsOwnFiles, isNewFolder } from './places/newFolder'
import { placeOutside, wholePath } from './places/places'
import { IS_AGENT, startedAgent } from './programs/agentPrograms'
import { installedBefore } from './programs/installedBefore'
import { WEB_CLIENTS } from './programs/knownPrograms'
import { fetchedPackage, launched } from './programs/launchers'
import { otherSource } from './programs/packageSources'
import { pythonPackages, usesOwnPython } from './programs/pythonPackages'
import { plainOf, programArguments, valuesOf } from './programs/programArguments'
import { serviceActionRisk } from './programs/serviceActions'
import { finding, type RiskFinding, type StepScene } from './scene'
import { IN_OWN_NETWORK, isLocal, requestRisk } from './webRequest'

/** The finding for a command that runs in the scene's folder; nothing when it is ordinary. */
export const commandRisk = (
  command: SimpleCommand,
  scene: StepScene,
  earlier: Earlier,
): RiskFinding | undefined => {
  const words = commandWords(command.words)
  const [first, ...args] = words
  const program = programName(first)
  if (isAdministration(words))
    return finding(program === 'softwareupdate' ? 'install' : 'admin', words.join(' '))
  const agent = startedAgent(command.words, scene.allowance)
  if (agent) return { ...finding('unchecked', IS_AGENT), program: agent }
  const call: Call = { program, args, plain: plainOf(args), command, scene }
  const fetched = fetchedPackage(words, scene)
  if (fetched && !installedBefore(fetched, earlier(), scene)) return finding('install', fetched)
  const source = otherSource(command, scene)
  return (
    installs(call, earlier) ??
    (source === undefined ? undefined : finding('install', source)) ??
    signsIn(call) ??
    sends(call) ??
    databaseRisk(program, args, command, scene, earlier) ??
    usesService(words) ??
    argumentRequest(command, scene) ??
    changesOutside(command, scene) ??
    deletesMuch(call, earlier)
  )
}

type Earlier = () => readonly SimpleCommand[]

type Call = {
  readonly program: string
  readonly args: readonly string[]
  /** The arguments that aren't options. The first is often a subcommand. */
  readonly plain: readonly string[]
  readonly command: SimpleCommand
  readonly scene: StepScene
}

const installs = (
  { program, args, plain, command, scene }: Call,
  earlier: Earlier,
): RiskFinding | undefined => {
  const [sub = '', second = ''] = plain
  const found = (words: RegExp) => finding('install', plain.filter(word => !words.test(word)).join(' '))
  const packages = pythonPackages(program, args)
  if (packages)
    return usesOwnPython(command, earlier(), scene) ? undefined : finding('install', packages.join(' '))
  switch (program) {
    case 'brew':
    case 'port':
    case 'mas':
      return /^(?:(?:re)?install|upgrade|tap)$/.test(sub)
        ? finding('install', plain.slice(1).join(' '))
        : undefined
    case 'apt':
    case 'apt-get':
    case 'yum':
    case 'dnf':
    case 'apk':
    case 'pacman':
      return /^(?:install|add|upgrade)$/.test(sub) ? finding('install', plain.slice(1).join(' ')) : undefined
    case 'npm':
    case 'pnpm':
    case 'yarn':
    case 'bun': {
      const isGlobal = sub === 'global' || args.some(arg => /^(?:-g|--global|--location=global)$/.test(arg))
      const adds = /^(?:i|install|add|global)$/
      return isGlobal && adds.test(sub) ? found(adds) : undefined
    }
    case 'pipx':
    case 'gem':
    case 'cargo':
    case 'go':
      return sub === 'install' ? found(/^install$/) : undefined
    case 'uv':
      return sub === 'tool' && second === 'install' ? found(/^(?:tool|install)$/) : undefined
    case 'gh':
      return /^ext(?:ensions?)?$/.test(sub) && second === 'install' ? finding('install', plain[2]) : undefined
    default:
      return undefined
  }
}

const signsIn = ({ program, args, plain, command }: Call): RiskFinding | undefined => {
  if (readsClipboard(program, args, command)) return finding('signin', CLIPBOARD)
  const [sub = '', second = ''] = plain
  const signs =
    (HAS_LOGIN.test(program) && (sub === 'login' || (sub === 'auth' && second.includes('login')))) ||
    (program === 'gh' && sub === 'auth' && args.some(arg => /^(?:-[a-z]*t|--show-token)/.test(arg))) ||
    (program === 'gcloud' && sub === 'auth') ||
    (program === 'aws' && /^(?:configure|sso)$/.test(sub)) ||
    (program === 'security' && /password|unlock/.test(sub))
  return signs ? finding('signin', program) : undefined
}

/** People copy their passwords. */
const readsClipboard = (program: string, args: readonly string[], command: SimpleCommand) => {
  const has = (option: RegExp) => args.some(arg => option.test(arg))
  switch (program) {
    case 'pbpaste':
    case 'wl-paste':
    case 'termux-clipboard-get':
      return true
    case 'xclip':
      return has(/^-o/)
    case 'xsel': {
      const isFed = command.piped ?? command.inputs ?? command.heredoc
      return has(/^(?:-[a-z]*o|--output$)/) || (!isFed && !has(/^(?:-[a-z]*[iacdkx]|--[iacdke]|-h|--v)/))
    }
    default:
      return false
  }
}

const usesService = (words: readonly string[]) => {
  const [first, ...args] = launched(words)
  const program = programName(first)
  const at = program === 'git' ? gitSubcommand(args) : -1
  // "git credential fill" is a program of that name.
  return at >= 0 && args[at]?.startsWith('credential')
    ? serviceActionRisk(`git-${args[at]}`, [], plainOf(args.slice(at + 1)))
    : serviceActionRisk(program, args, plainOf(args))
}

const HAS_LOGIN = /^(?:gh|npm|docker|firebase|vercel|wrangler|heroku|netlify|az|fly|flyctl|supabase)$/

/** Programs that open addresses or ask where a host is, and an address or host with a command's output in it. */
const ASKS_WEB =
  /^(?:git|open|xdg-open|lynx|w3m|aria2c|dig|nslookup|host|ping6?|traceroute|tracepath|mtr|getent|whois)$/
const PUTS_OUTPUT =
  /^(?:ssh:\/\/|[\w.-]+@[\w.-]+:)[^]*(?:\$\(|`)|^https?:\/\/[^]*(?:\$\(|`)|^https?:\/\/[^?]*\?[^]*\$|[)`]\.[\w-]+\.\w/i
const LOOKS_UP = /^(?:dig|nslookup|host|ping6?|traceroute|tracepath|mtr|getent|whois)$/
const PUTS_VARIABLE = /^\$\{?\w+\}?\.[\w-]+\.\w/

const sends = ({ program, args, plain, command, scene }: Call): RiskFinding | undefined => {
  if (WEB_CLIENTS.test(program)) return requestRisk(program, args, command, scene)
  const puts = (arg: string) => PUTS_OUTPUT.test(arg) || (LOOKS_UP.test(program) && PUTS_VARIABLE.test(arg))
  const found = ASKS_WEB.test(program) && args.find(puts)
  // The output of a command in a variable's value came apart at its blanks.
  const address =
    found && LOOKS_UP.test(program) && !/[$`]/.test(found) ? args.join(' ').replace(/^[^$`]+/, '') : found
  const asks = address && requestRisk('curl', [address], command, scene)
  if (asks) return asks
  switch (program) {
    case 'mail':
    case 'mailx':
    case 'sendmail':
    case 'msmtp':
    case 'mutt':
    case 'ssmtp':
    case 'nc':
    case 'ncat':
    case 'netcat':
    case 'telnet':
    case 'ftp':
    case 'lftp':
    case 'tftp':
    case 'sftp':
      return finding('send', plain.find(word => word.includes('@')) ?? plain[0])
    case 'ssh': {
      const { host = '', line = '', opensThis } = sshCall([program, ...args]) ?? {}
      const isKnown = isLocal(host) || scene.trusts(host)
      return !isKnown && (opensThis || feedsContents(line, command)) ? finding('send', host) : undefined
    }
    case 'socat':
    case 'websocat':
    case 'wscat':
    case 'lynx':
    case 'openssl': {
      const [, address, bare] = CONNECTS_TO.exec(args.find(arg => CONNECTS_TO.test(arg)) ?? '') ?? []
      const host = address ?? bare ?? ''
      const isFed = feedsContents(args.join(' '), command) || args.some(arg => READS_ITSELF.test(arg))
      return isFed && host && !isLocal(host) && !scene.trusts(host) ? finding('send', host) : undefined
    }
    case 'osascript':
      return /\b(?:Mail|Messages|send|outgoing message)\b/.test(args.join(' ')) ? finding('send') : undefined
    case 'git': {
      const at = gitSubcommand(args)
      const isSubtree = args[at] === 'subtree'
      const [action, ...others] = isSubtree
        ? programArguments(args.slice(at + 1), 'P:', ['prefix']).plain
        : [args[at], ...plainOf(args.slice(at + 1))]
      if (/^(?:send-email|imap-send)$/.test(action ?? '')) return finding('send')
      if (action === 'lfs' && others[0] === 'push')
        return finding('send', withoutSignIns(others[1] ?? 'origin'))
      return /^(?:push|send-pack|http-push)$/.test(action ?? '')
        ? finding('send', withoutSignIns(others[0] ?? 'origin'))
        : undefined
    }
    case 'gh':
      return changesGitHub(args) && !readsGitHub(command) ? finding('send', 'GitHub') : undefined
    case 'scp':
    case 'rsync': {
      const remote = plain.find(word => /^[^/.~:][^/:]*:/.test(word))
      return remote === undefined ? undefined : finding('send', remote.slice(0, remote.indexOf(':')))
    }
    case 'aws': {
      const given = programArguments(args, '', ['endpoint-url', 'profile', 'region', 'output'])
      const [endpoint = ''] = valuesOf(given, 'endpoint-url')
      const server = /^https?:\/\/([\w.-]+)/i.exec(endpoint)?.[1]
      const isElsewhere = server && !isLocal(server) && !IN_OWN_NETWORK.test(server) && !scene.trusts(server)
      if (isElsewhere && (!onlyReads(given.plain) || feedsContents(args.join(' '), command)))
        return finding('send', server)
      const bucket = plain.slice(2).find(word => word.startsWith('s3://'))
      const copies = plain[0] === 's3' && /^(?:cp|mv|sync)$/.test(plain[1] ?? '')
      return copies && bucket !== undefined ? finding('send', bucket) : undefined
    }
    default:
      return undefined
  }
}

/** As in "wss://shop.example", "TCP:shop.example:80" and "shop.example:443". */
const CONNECTS_TO =
  /^(?:(?:ws|http)s?:\/\/([\w.-]+)|(?:(?:tcp|udp|openssl|ssl)\d?(?:-connect)?:)?([\w.-]+):\d+\b)/i

/** What socat passes on that doesn't come as its input. */
const READS_ITSELF = /^(?:file|open|gopen|exec|system):/i

/** Whether aws only lists or fetches. */
const onlyReads = ([, action = '', from = '', to = 's3:']: readonly string[]) =>
  /^(?:ls$|(?:list|get|head|describe)-)/.test(action) || (from.startsWith('s3:') && !to.startsWith('s3:'))

/** Whatever isn't known to look counts: gh gets new actions all the time. */
const changesGitHub = (args: readonly string[]) => {
  const { plain } = programArguments(args, 'R:', ['repo', 'hostname'])
  const [sub = '', action = '', part = ''] = plain
  if (sub === 'api')
    return args.some(arg => /^(?:-[XfF]|--(?:method|field|raw-field|input)(?:=|$))/.test(arg))
  const does = sub === 'repo' && /^(?:deploy-key|autolink)$/.test(action) ? part : action
  return ON_GITHUB.test(sub) && does !== '' && !LOOKS_ON_GITHUB.test(does)
}

const ON_GITHUB =
  /^(?:issue|pr|release|gist|repo|label|workflow|run|cache|project|secret|variable|(?:ssh|gpg)-key|codespace|cs)$/

/** Some of these bring something here, and others have a check run once more. */
const LOOKS_ON_GITHUB =
  /^(?:ls|list|view|status|diff|checks|watch|rerun|cancel|download|clone|checkout|co|sync|set-default|gitignore|license|logs|ports|get|(?:field|item)-list|verify(?:-asset)?)$/

const changesOutside = (command: SimpleCommand, scene: StepScene): RiskFinding | undefined => {
  for (const { path, removes } of changedPaths(command)) {
    const outside = placeOutside(path, scene, { removes })
    if (outside !== undefined) return finding('outside', outside)
  }
  return undefined
}

/** Whether the arguments of `rm` let it remove folders with all they hold. */
export const removesFolders = (args: readonly string[]): boolean =>
  args.some(arg => /^-[a-zA-Z]*[rR]|^--recursive$/.test(arg))

/** How many files a command may delete by name. */
const FEW = 10

const deletesMuch = (
  { program, args, plain, command, scene }: Call,
  earlier: Earlier,
): RiskFinding | undefined => {
  if (program === 'rm') {
    // Behind `xargs` nobody knows how many there will be.
    const paths = plain.filter(path => path !== '{}')
    const named = paths.filter(
      path => !isBuilt(path, scene) && !(isNewFolder(path) && holdsOwnFiles(earlier())),
    )
    const isCleaning = paths.length
      ? !named.length
      : (
          command.piped ??
          earlier()
            .filter(({ words }) => words.includes('{}'))
            .slice(-1)
        ).some(findsBuilt)
    if (isCleaning) return undefined
    const isFile = (path: string) => {
      const whole = wholePath(path, scene)
      return scene.disk.exists(whole) && !scene.disk.isFolder(whole)
    }
    const isMuch =
      (removesFolders(args) && !(named.length && named.every(isFile))) ||
      named.some(path => /[*?]/.test(path)) ||
      !named.length ||
      named.length > FEW
    return isMuch ? finding('delete', named.join(' ')) : undefined
  }
  if (program === 'find') {
    const deletes = args.some(
      (arg, at) => arg === '-delete' || (/^-exec(?:dir)?$/.test(arg) && programName(args[at + 1]) === 'rm'),
    )
    return deletes && !findsBuilt(command) ? finding('delete', plain[0]) : undefined
  }
  if (program !== 'git') return undefined
  const at = gitSubcommand(args)
  return discardsChanges(args[at], args.slice(at + 1)) ? finding('delete', UNSAVED) : undefined
}

/** Whether git throws away what isn't committed, in more than files that are named. */
const discardsChanges = (subcommand: string | undefined, options: readonly string[]) => {
  const isForced = options.some(arg => /^-[a-zA-Z]*f|^--(?:force|discard-changes)$/.test(arg))
  const isWhole = options.some(arg => /^(?:\.\/?|:\/)$/.test(arg))
  switch (subcommand) {
    case 'clean':
    case 'switch':
      return isForced
    case 'checkout':
      return isForced || isWhole
    case 'restore':
      return isWhole && (!options.includes('--staged') || options.includes('--worktree'))
    case 'reset':
      return options.includes('--hard')
    default:
      return false
  }
}
