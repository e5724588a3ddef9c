/**
 * The program behind `keptWindow`. The app starts it in the place of its browser, and it passes on what the two tell each
 * other. Only what would end the browser ends the program alone.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { Socket } from 'node:net'
import { join } from 'node:path'
import { WebSocket } from 'ws'

const [kept = '', ...args] = process.argv.slice(2)

/** @param {string} name */
const given = name => args.find(word => word.startsWith(`--${name}=`))?.slice(name.length + 3) ?? ''

writeFileSync(join(kept, 'port'), given('host-resolver-rules').split(':').at(-1) ?? '')
const note = readFileSync(join(kept, 'profile/DevToolsActivePort'), 'utf8')
mkdirSync(given('user-data-dir'), { recursive: true })
writeFileSync(join(given('user-data-dir'), 'DevToolsActivePort'), note)

const [port, path] = note.split('\n')
const browser = new WebSocket(`ws://127.0.0.1:${port}${path}`, { perMessageDeflate: false })
const [fromApp, toApp] = [new Socket({ fd: 3 }), new Socket({ fd: 4 })]

browser.on('message', data => {
  toApp.write(/** @type {Buffer} */ (data))
  toApp.write('\0')
})
browser.on('close', () => process.exit(1))
browser.on('open', () => {
  let begun = ''
  fromApp.setEncoding('utf8').on('data', piece => {
    const messages = (begun + piece).split('\0')
    begun = messages.pop() ?? ''
    for (const message of messages) {
      if (message.includes('"Browser.close"')) {
        toApp.end(`${JSON.stringify({ id: JSON.parse(message).id, result: {} })}\0`, () => process.exit())
      } else browser.send(message)
    }
  })
})
for (const end of [fromApp, toApp]) end.on('error', () => process.exit()).on('close', () => process.exit())
