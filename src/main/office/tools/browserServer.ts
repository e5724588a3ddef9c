/** The tools by which an agent uses the project's browser. */
import { z } from 'zod'
import { messageOf } from '../../../shared/basics/messageOf'
import type { AgentBrowser } from '../../browser/agentBrowser'
import { refusal } from '../../tools/toolReply'
import { type Answer, type Caller, defineTool, outsideTurn, type ToolServer, toolServer } from './tool'

/** A late call would take a hold that nobody releases. Some programs keep the server over turns that a teammate drives. */
export const browserServer = (caller: Caller): ToolServer =>
  toolServer('browser', TOOLS, caller, () =>
    caller.agent.turn?.driver
      ? "A teammate who drives this agent can't have it use the browser."
      : outsideTurn(caller),
  )

/**
 * What a step gets to work with. The owner is the key that click and type pass on to the browser,
 * and the signal is undefined when the agent has no abort controller.
 */
type Use = {
  readonly browser: AgentBrowser
  readonly owner: string
  readonly signal: AbortSignal | undefined
}

/** Runs a step once the browser is the agent's. */
const atBrowser =
  <Input>(step: (use: Use, input: Input) => Promise<Answer | string>) =>
  async ({ office, agent }: Caller, input: Input): Promise<Answer> => {
    const { browser, projectName } = office
    // Read once per call, so the step keeps the signal that was current when the tool was called,
    // even if the agent gets another abort controller later.
    const use = { browser, owner: office.browserOwner(agent), signal: agent.abort?.signal }
    // Handed to acquire together with the user. It leaves a note in this agent's own messages and
    // changes its activity, so that a pause caused by another holder doesn't look like a stuck
    // turn.
    const onWait = (holder: string): void => {
      office.addMessage(agent.info.id, {
        kind: 'note',
        tone: 'info',
        text: `Waiting for the browser: ${holder} is using it.`,
      })
      office.setActivity(agent, 'tool', 'Waiting for the browser')
    }
    // Covers the wait for the browser as well as the step itself, so a failure in either comes
    // back as a refusal the agent can read, instead of an exception out of the tool.
    try {
      // The project is part of the name, so that agents with the same name in two projects can be
      // told apart: Ada in Shop becomes "Ada (Shop)".
      const user = { ...use, name: `${agent.info.name} (${projectName})`, onWait }
      const answer = await browser.acquire(user, () => step(use, input))
      // Asked only after the step has finished, and only for plain string answers, which can take
      // more text at their end. An answer object, such as the screenshot's image, is returned
      // unchanged.
      return typeof answer === 'string' ? { text: answer + browser.tellHeldBack() } : answer
    } catch (error) {
      return refusal(`Browser error: ${messageOf(error)}`)
    }
  }

/**
 * These entries call atBrowser while the module loads, so it has to be declared above them.
 * browserServer may stand above this array because it reads it only when called.
 */
const TOOLS = [
  defineTool({
    name: 'browser_navigate',
    description:
      "Open a URL in the app's built-in browser, which the user can see. Use browser_read_page or browser_screenshot afterwards to look at it.",
    input: { url: z.string().describe('Full URL, or a domain like example.com') },
    run: atBrowser(async ({ browser, signal }, input) => {
      // The reply names the url that navigate returns, not the input, which may be a bare domain
      // such as example.com.
      const { url, title } = await browser.navigate(input.url, signal)
      return `Loaded ${url}\nTitle: ${title}`
    }),
  }),
  defineTool({
    name: 'browser_back',
    description: 'Go back one page in the built-in browser.',
    input: {},
    run: atBrowser(async ({ browser }) => {
      const { url, title } = await browser.back()
      return `Now at ${url}\nTitle: ${title}`
    }),
  }),
  defineTool({
    name: 'browser_read_page',
    description: 'Read the visible text and links of the page open in the built-in browser.',
    input: {},
    readOnly: true,
    run: atBrowser(({ browser }) => browser.readPage()),
  }),
  defineTool({
    name: 'browser_screenshot',
    description: 'Take a screenshot of the page open in the built-in browser.',
    input: {},
    readOnly: true,
    run: atBrowser(async ({ browser }) => ({
      content: [{ type: 'image', data: await browser.screenshot(), mimeType: 'image/jpeg' }],
    })),
  }),
  defineTool({
    name: 'browser_click',
    description: 'Click an element in the built-in browser, by CSS selector or by its visible text.',
    input: { target: z.string().describe("CSS selector, or the element's visible text") },
    run: atBrowser(({ browser, owner }, { target }) => browser.click(owner, target)),
  }),
  defineTool({
    name: 'browser_type',
    description: 'Type into an input in the built-in browser.',
    input: {
      selector: z.string().describe('CSS selector of the input or textarea'),
      text: z.string(),
      submit: z.boolean().optional().describe('Submit the form afterwards'),
    },
    run: atBrowser(({ browser, owner }, { selector, text, submit }) =>
      browser.type(owner, selector, text, submit),
    ),
  }),
]
