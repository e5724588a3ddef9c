/**
 * A model that says what a test tells it to, for the real Claude Code, and for the programs of `acpPrograms.ts`.
 *
 *     const model = await scriptedModel()
 *     model.replies('Hello there.')                                  // the next turn
 *     model.replies(tool('Bash', { command: 'ls' }), 'Two files.')   // then a call, and a word on its result
 *     model.on(/capital of France/, 'Paris.')                        // whenever somebody asks that
 *     …
 *     expect(model.requests[0]?.system).toContain('You lead the team.')
 *
 * What this process starts finds the model by its environment. A turn that nothing answers fails the test.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { delimiter, dirname } from 'node:path'
import { text } from 'node:stream/consumers'
import { getConfig, loadConnection, saveConfig } from '../../src/main/accounts/connection'
import { claudeBinaryPath } from '../../src/main/runtimes/claudeCode'
import { atEnd, setEnvironment } from './cleanup'
import { refuse, sendAnswer, sendJson } from './modelAnswer'
import { readRequest } from './modelRequest'
import type { ModelRequest, ReceivedRequest } from './modelRequest'
import { readResponsesRequest, sendResponse } from './modelResponses'
import { failure, splitScript } from './modelScript'
import type { Act, Script } from './modelScript'
import { temporaryFolder } from './project'

export { cut, failure, hold, slowly, thinking, tool, usage, usedUp } from './modelScript'
export type { ModelRequest } from './modelRequest'

export type ScriptedModel = {
  /** Scripts the next turn that no rule answers. With several agents at work, rules tell them apart. */
  replies(...script: Script): void
  /** Scripts every turn that begins with such words or such a request. The newest rule counts. */
  on(asked: RegExp | ((request: ModelRequest) => boolean), ...script: Script): void
  /** Forgets every script and what it was asked, for the next test of an app that several share. */
  forget(): void
  /** What the model was asked, except for what Claude Code asks on its own account. */
  readonly requests: readonly ModelRequest[]
  readonly url: string
  /** The environment for a Claude Code, or an app, that shall talk to this model. */
  readonly env: Readonly<Record<string, string | undefined>>
}

type Rule = { readonly answers: (request: ModelRequest) => boolean; readonly script: Script }

/** What Claude Code and the app ask on their own account, unless the test has a rule for it. */
const ASIDES: readonly Rule[] = [
  {
    answers: ({ system }) => system.includes('notes on how a codebase is put together'),
    script: ['## Structure\n\nNot known yet.'],
  },
  {
    answers: ({ system }) => system.includes('You are naming a coding session'),
    script: ['{"title":"A session"}'],
  },
  {
    answers: ({ system }) => system.includes('You run a web search'),
    script: ['Nothing was found.'],
  },
  {
    answers: ({ text }) => text.includes('Respond with plain text only — a <summary> block'),
    script: ['<summary>They talked.</summary>'],
  },
  // A business with hires in which nothing has happened yet is asked this 15 seconds after it opens.
  {
    answers: ({ text }) => text.includes('[Plan the week] Everyone has been idle'),
    script: ['There is nothing to plan.'],
  },
]

/** Codex asks for a session's title with the person's words, which a test's rule would match. OpenCode is kept from that. */
const asksForTitle = ({ system, text }: ModelRequest): boolean =>
  `${system} ${text}`.includes('very short title')

/** Starts a model that ends with the test. */
export async function scriptedModel(): Promise<ScriptedModel> {
  const requests: ModelRequest[] = []
  const rules: Rule[] = []
  const turns: Script[] = []
  /** What is left of scripts under way, by the call or the failed attempt that it follows. */
  const underWay = new Map<string, Script>()
  const problems: unknown[] = []

  function scriptFor(request: ReceivedRequest): Script {
    if (asksForTitle(request)) return ['{"title":"A session"}']
    const keys = [request.attempt, ...request.calls]
    const begun = keys.map(key => underWay.get(key)).find(Boolean)
    for (const key of keys) underWay.delete(key)

    const script = begun ?? scriptOf(rules, request)
    const aside = script ? undefined : scriptOf(ASIDES, request)
    if (aside) return aside
    requests.push(request)
    const turn = script ?? turns.shift()
    if (!turn) throw new Error(`The model was asked what no script answers: ${request.text.slice(0, 500)}`)
    return turn
  }

  function answerTo(request: ReceivedRequest): readonly Act[] {
    const { answer, rest } = splitScript(scriptFor(request), request)
    const calls = answer.flatMap(act => (act.does === 'call' ? act.id : []))
    if (rest.length > 0) {
      for (const key of calls.length > 0 ? calls : [request.attempt]) underWay.set(key, rest)
    }
    return answer
  }

  async function respond(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    switch (incoming.url?.split('?')[0]) {
      case '/v1/messages': {
        const request = await readRequest(incoming)
        return sendAnswer(answerTo(request), request.body, response)
      }
      case '/v1/responses':
        return sendResponse(answerTo(await readResponsesRequest(incoming)), response)
      case '/v1/messages/count_tokens':
        return sendJson(response, 200, { input_tokens: Math.ceil((await text(incoming)).length / 4) })
      case '/v1/models':
        return sendJson(response, 200, { data: [{ type: 'model', id: 'claude-opus-5-6' }], has_more: false })
      default:
        return refuse(response, failure(404, `The scripted model has no ${incoming.url}.`))
    }
  }

  const server = createServer((incoming, response) => {
    respond(incoming, response).catch((problem: unknown) => {
      // Whoever asked has gone: a turn was stopped.
      if (response.destroyed) return
      problems.push(problem)
      if (response.headersSent) response.destroy()
      else refuse(response, { ...failure(500, String(problem)), final: true })
    })
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  atEnd(() => {
    server.close()
    server.closeAllConnections()
    if (problems.length > 0) throw problems[0]
  })
  const address = server.address()
  const own = {
    ANTHROPIC_BASE_URL: `http://127.0.0.1:${typeof address === 'object' ? address?.port : address}`,
    ANTHROPIC_API_KEY: 'sk-scripted-model',
    CLAUDE_CONFIG_DIR: await temporaryFolder(),
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    // Claude Code refuses to skip permissions for root unless it is told that it runs in a sandbox. Here it does only
    // what a test has written down.
    ...(process.getuid?.() === 0 ? { IS_SANDBOX: '1' } : {}),
  }
  setEnvironment(own)
  await loadConnection() // This process's own agents take the key, too.

  return {
    requests,
    url: own.ANTHROPIC_BASE_URL,
    env: { ...process.env },
    replies: (...script) => void turns.push(script),
    on: (asked, ...script) => {
      const answers = asked instanceof RegExp ? ({ text }: ModelRequest) => asked.test(text) : asked
      rules.push({ answers, script })
    },
    forget: () => {
      for (const known of [rules, turns, requests]) known.length = 0
      underWay.clear()
    },
  }
}

/** Has Claude Code talk to the scripted model as someone who is signed in to a plan, until the test ends. */
export const onPlan = (): void => {
  const before = getConfig()
  // A plan is used through the Claude Code that the person installed.
  const path = [dirname(claudeBinaryPath() ?? ''), process.env.PATH].join(delimiter)
  setEnvironment({
    PATH: path,
    ANTHROPIC_API_KEY: undefined,
    CLAUDE_CODE_OAUTH_TOKEN: 'sk-ant-oat01-scripted-model',
  })
  saveConfig({ ...before, method: 'claude' })
  atEnd(() => saveConfig(before))
}

const scriptOf = (rules: readonly Rule[], request: ModelRequest): Script | undefined =>
  rules.findLast(({ answers }) => answers(request))?.script
