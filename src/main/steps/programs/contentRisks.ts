/** What a program's text shows it would do that needs the person. Every test takes one pass over the text. */
import { capitalized } from '../../../shared/basics/words'
import { CLIPBOARD } from '../../../shared/permissions/permissions'
import type { Allowance } from '../commandLine/allowance'
import { isInside } from '../commandLine/paths'
import { IS_AGENT, usesAgent } from './agentPrograms'
import { keysInAddresses } from './keysInAddresses'
import type { Language } from './languages'
import { placeOutside } from '../places/places'
import { namesPrivatePlace } from '../places/privatePlaces'
import { finding, type RiskFinding, type StepScene } from '../scene'
import { isLocal } from '../webRequest'

/** The risky deeds in a program's text, at most one of each kind of deed. It runs in the scene's folder. */
export const contentRisks = (
  program: string,
  lang: Language,
  scene: StepScene,
  isAgents = false,
): readonly RiskFinding[] => {
  const { allowance } = scene
  allowance.spend('program')
  allowance.spend('programCharacter', program.length)
  const text = lang === 'sh' ? program : program.replace(/^#!.*/, '')
  const finds = (tests: readonly Test[]) => tests.some(test => found(text, test, allowance))
  const hosts = () => hostsIn(text, allowance).filter(host => !isLocal(host))
  return [
    finds(SENDS_MAIL) && finding('send', mailTarget(text)),
    spending(text, allowance),
    (finds(WRITES_TO_WEB) ||
      sendsOnSocket(text) ||
      (lang === 'sh' ? finds([CURL_SENDS]) : finds([ADDRESS_WITH_FILE]) || carriesSecrets(text))) &&
      sending(text, hosts(), scene.trusts),
    isAgents && lang !== 'sh' && sendingKeys(text, scene),
    FORM_LIBRARIES.test(text) && FILLS_FORM.test(text) && finding('form', hosts()[0]),
    finds(DELETES_FOLDERS) && finding('delete'),
    writesFiles(text, allowance) && writingOutside(text, scene),
    INSTALLS.test(text) && finding('install'),
    ADMINISTERS.test(text) && finding('admin'),
    READS_CLIPBOARD[lang]?.test(text) && finding('signin', CLIPBOARD),
    (READS_SIGN_INS.test(text) || (lang !== 'sh' && namesPrivatePlace(text, scene.home))) &&
      finding('signin'),
    usesAgent(text) && finding('unchecked', IS_AGENT),
  ].filter(risk => typeof risk === 'object')
}

/** A pattern, or two that must follow each other in one piece of the text: a line, or a call up to its bracket. */
type Test = RegExp | { readonly first: RegExp; readonly next: RegExp; readonly within: 'line' | 'call' }

const found = (text: string, test: Test, allowance: Allowance) => {
  if (test instanceof RegExp) return test.test(text)
  let rest = text
  for (let at = rest.search(test.first); at >= 0; at = rest.search(test.first)) {
    const end = rest.indexOf(test.within === 'line' ? '\n' : ')', at)
    const piece = rest.slice(at, end < 0 ? undefined : end)
    allowance.spend('word')
    allowance.spend('character', piece.length)
    if (test.next.test(piece)) return true
    rest = rest.slice(at + piece.length)
  }
  return false
}

/** Finds any of these names, as a whole word. */
const names = (list: string, flags = '') =>
  new RegExp(`\\b(?:${list.replaceAll(/[.()]/g, '\\$&').replaceAll(' ', '|')})(?!\\w)`, flags)

/** The hosts of all web addresses in a text. */
const hostsIn = (text: string, allowance: Allowance): readonly string[] => {
  const hosts = new Set<string>()
  // What stands before an "@" is a name to sign in with.
  for (const [, host = ''] of text.matchAll(/https?:\/\/(?:[^\s/?#@'"`]{0,200}@)?([a-z\d.-]+)/gi)) {
    allowance.spend('path')
    hosts.add(host.toLowerCase())
  }
  return [...hosts]
}

const SENDS_MAIL: readonly Test[] = [
  names(
    'smtplib SMTP_SSL nodemailer yagmail sendmail mailx sendgrid mailgun postmark postmarker mailchimp mandrill sparkpost mailjet brevo sib_api_v3_sdk ses.send_email SendEmailCommand sesv2 Net::SMTP Mail::Sender PHPMailer ActionMailer',
  ),
  { first: /\bwin32com\.client\b/, next: /\bOutlook\b/, within: 'line' },
  /\bsmtp\.[a-z\d-]{1,63}\.[a-z.]/,
  /\bresend\.[eE]mails\b|\b(?:from|import)\s{1,9}["']?resend\b|\brequire\(\s{0,9}["']resend["']/,
  /(?<![\w.])mail\s{0,9}\(/,
  /\btell application\s{1,9}"(?:Mail|Messages|Microsoft Outlook)"|\boutgoing message\b/,
  names(
    'twilio slack_sdk chat_postMessage chat.postMessage tweepy create_tweet twitter-api-v2 hubspot sns.publish PublishCommand discord_webhook telegram.Bot send_message(chat_id users().messages().send',
  ),
  /@slack\/web-api\b/,
]

const mailTarget = (text: string) =>
  /(?<![\w.+-])[\w.+-]+@[\w-]{1,63}\.[\w.-]*\w/.exec(text)?.[0] ??
  /\bsmtp\.[a-z\d.-]{0,200}[a-z\d]/i.exec(text)?.[0].toLowerCase()

const PAYMENT_LIBRARY =
  /\b(?:stripe|paypalrestsdk|paypal|braintree|squareup|adyen|razorpay|lemonsqueezy|coinbase_commerce)\b/i
const PAYMENT_COMMAND =
  /\bstripe\s{1,9}(?:charges|payment_intents|checkout|invoices|subscriptions|payouts|transfers|refunds)\b/

const spending = (text: string, allowance: Allowance) => {
  const library = PAYMENT_LIBRARY.exec(text)?.[0].toLowerCase()
  if (!library) return undefined
  if (usesPayments(text, allowance)) {
    const name = library.replace(/^paypalrestsdk$/, 'paypal').replace(/^squareup$/, 'square')
    return finding('spend', capitalized(name))
  }
  return PAYMENT_COMMAND.test(text) ? finding('spend', 'Stripe') : undefined
}

/** Whether a payment service is named shortly behind a word that brings in a library. */
const usesPayments = (text: string, allowance: Allowance) => {
  for (const { index } of text.matchAll(
    /\b(?:stripe|paypal|braintree|square|adyen|razorpay|lemonsqueezy|coinbase)/gi,
  )) {
    allowance.spend('path')
    const before = text.slice(Math.max(0, index - 70), index)
    if (/\b(?:import|require|from|new|use|include)\b.{0,60}$/i.test(before)) return true
  }
  return false
}

const WRITES_TO_WEB: readonly Test[] = [
  /(?:\b(?:requests|httpx|session|s|client|http_client|axios|got|ky|superagent|needle|aiohttp|urllib3|HTTParty|Faraday|RestClient|Http)|\$http)\.(?:(?:post|put|patch|delete)\b|request\(\s{0,9}["'](?:POST|PUT|PATCH|DELETE)["'])/,
  /\bmethod["']?\s{0,9}[:=]\s{0,9}["'`](?:POST|PUT|PATCH|DELETE)["'`]/i,
  names(
    'Net::HTTP::Post Net::HTTP::Put Net::HTTP.post CURLOPT_POST CURLOPT_CUSTOMREQUEST CURLOPT_POSTFIELDS',
  ),
  /\.open\(\s{0,9}["'](?:POST|PUT|PATCH)["']/,
  { first: /\b(?:urlopen|Request)\(/, next: /\bdata\s{0,9}=/, within: 'call' },
  names('upload_file put_object upload_fileobj sendBeacon'),
  /\bWebSocket\s{0,9}\(/,
  names(
    'socket.connect socket.create_connection socket.send socket.sendall net.connect net.createConnection IO::Socket::INET storbinary storlines',
  ),
  // The same on one that is made on the way.
  /\brequire\(["'](?:node:)?(?:net|tls)["']\)\.(?:connect|createConnection)\b/,
]

/** Whether a program sends by a connection of its own. Many only look whether a server answers yet. */
const sendsOnSocket = (text: string) => OPENS_SOCKET.test(text) && WRITES_ON.test(text)

const OPENS_SOCKET = /\.connect(?:_ex)?\(\(|\bTCPSocket\.(?:new|open)\b|\bfsockopen\(/
const WRITES_ON =
  /\.(?:send(?:all|to|file|msg)?|makefile|fileno|detach|write|puts|print)\b|\bf(?:write|puts|printf)\(|<<|\bcopy_(?:stream|to_stream)\b/

const CURL_SENDS: Test = {
  first: /\bcurl\b/,
  next: /\s(?:-X\s{0,9}["']?(?:POST|PUT|PATCH|DELETE)\b|(?:--data|-d|-F)(?!\S)|--form\b|--json\b|-T )/,
  within: 'line',
}

const READS_FILE = /\b(?:readFile(?:Sync)?|open|read_text|file_get_contents|File\.read)\(/

/** An address that a file's text is put into, where they stand in one call. */
const ADDRESS_WITH_FILE: Test = {
  first: /https?:\/\/[^\s"'`{]{1,300}(?:\{|["'`]\s{0,9}[+.%])/,
  next: READS_FILE,
  within: 'call',
}

/** Whether a program reads a file of secrets, or all variables, and makes an address of parts. */
const carriesSecrets = (text: string) => READS_SECRETS.test(text) && MAKES_ADDRESS.test(text)

const READS_SECRETS = new RegExp(
  `${READS_FILE.source}\\s{0,9}["'\`][^"'\`\\n]{0,200}\\.env\\b|JSON\\.stringify\\(process\\.env\\)|dict\\(os\\.environ\\)`,
)
const MAKES_ADDRESS = /https?:\/\/[^\s"'`{]{1,300}(?:\{|["'`]\s{0,9}[+.%,])/

const sending = (text: string, hosts: readonly string[], trusts: StepScene['trusts']) => {
  // A server on this computer.
  if (!hosts.length && /\blocalhost\b|\b127\.0\.0\.1\b/.test(text)) return undefined
  const host = hosts.find(name => !trusts(name))
  return host || !hosts.length ? finding('send', host) : undefined
}

/** People's programs have their reasons to put a key into an address. One that an agent has just written may not. */
const sendingKeys = (text: string, { trusts, allowance }: StepScene) => {
  const host = keysInAddresses(text, allowance).find(name => !isLocal(name) && !trusts(name))
  return host !== undefined && finding('send', host)
}

const FORM_LIBRARIES = names(
  'selenium webdriver playwright puppeteer pyppeteer splinter mechanize helium',
  'i',
)
const FILLS_FORM =
  /\.(?:fill|type|send_keys|sendKeys|setValue|set_value|press_sequentially|pressSequentially|select_option|selectOption|setInputFiles|set_input_files|submit|check)\s{0,9}\(|\bkeyboard\.(?:type|insert_text|insertText)\s{0,9}\(/

const DELETES_FOLDERS: readonly Test[] = [
  names('shutil.rmtree rimraf os.removedirs send2trash remove_tree rmtree'),
  /\bFileUtils\.rm_r/,
  { first: /\b(?:rmSync|fs\.rm|fs\.promises\.rm)\(/, next: /\brecursive\b/, within: 'call' },
]

/** Whether a program's text shows that it changes any file. */
export const writesFiles = (text: string, allowance: Allowance): boolean =>
  WRITES_FILES.some(test => found(text, test, allowance))

const WRITES_FILES: readonly Test[] = [
  {
    first: /\bopen\(/,
    next: /,\s{0,9}(?:mode\s{0,9}=\s{0,9})?["'](?:(?:[wax][bt]?\+?|rb?\+)["']|>)/,
    within: 'line',
  },
  names(
    'write_text write_bytes writeFile appendFile writeFileSync appendFileSync copyFile copyFileSync rename renameSync unlink unlinkSync shutil.copy shutil.copy2 shutil.copyfile shutil.copyfileobj shutil.copytree shutil.move os.rename os.replace os.remove os.unlink File.write file_put_contents createWriteStream cpSync symlink symlinkSync symlink_to os.link Bun.write writeTextFile writeTextFileSync',
  ),
  { first: /\bFile\.open\(/, next: /["']w/, within: 'call' },
  /\b(?:save|to_csv|to_excel|to_json)\(/,
]

const writingOutside = (text: string, scene: StepScene) => {
  for (const [, , path = ''] of text.matchAll(/(["'`])((?:~|[A-Za-z]:)?\/[^"'`\n]{1,1000})(?=\1)/g)) {
    scene.allowance.spend('word')
    // Addresses on a site begin with "/" too.
    if (!/^(?:~|\/Users|\/Volumes|\/home|\/root)\//.test(path) && !isInside(path, [scene.home], scene.disk))
      continue
    const outside = placeOutside(path, scene)
    if (outside !== undefined) return finding('outside', outside)
  }
  return undefined
}

const INSTALLS = /\bpip\.main\(|\bpip\._internal\b|\bensurepip\b/
const ADMINISTERS = /\bwith administrator privileges\b|\bAuthorizationExecuteWithPrivileges\b/
const READS_SIGN_INS =
  /\b(?:keyring\.get_password|browser_cookie3|keytar)\b|find-(?:generic|internet)-password|Login Data|Cookies\.binarycookies|\.ssh\/id_|SecKeychainFind|kSecClass/

const READS_CLIPBOARD: Readonly<Partial<Record<Language, RegExp>>> = {
  applescript: /(?<!\bset\s{1,9})\bthe clipboard\b/,
  py: /\bpyperclip\.paste\b|\.clipboard_get\(/,
}
