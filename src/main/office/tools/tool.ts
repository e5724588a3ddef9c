/**
 * What one of the app's tools is, and how a list of them becomes a server for one agent. Tools only read their input
 * and word their answer; what they do is the office's.
 */
import { createSdkMcpServer, tool } from '@anthropic-ai/claude-agent-sdk'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import type { z } from 'zod'
import { messageOf } from '../../../shared/basics/messageOf'
import { soundText } from '../../../shared/basics/soundText'
import { appView } from '../../basics/appView'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

export type ToolServer = ReturnType<typeof createSdkMcpServer>

/** The agent that calls a tool, and where. */
export type Caller = { readonly office: Office; readonly agent: LiveAgent }

/** Words, or words with pictures. */
export type Answer = ToolReply | Pick<CallToolResult, 'content'>

type Definition<Shape extends z.ZodRawShape> = {
  readonly name: string
  /** For the model, like the descriptions of the inputs. */
  readonly description: string
  readonly input: Shape
  /** It changes nothing. */
  readonly readOnly?: true
  /** The model always has it at hand, without searching for it. */
  readonly alwaysLoad?: true
  /** Who gets it, as of when the server is made; everybody otherwise. */
  readonly offered?: (caller: Caller) => boolean
  readonly run: (caller: Caller, input: z.output<z.ZodObject<Shape>>) => Answer | Promise<Answer>
}

/** Why a tool can't be used at this moment; nothing when it can. */
type Guard = (definition: { readonly name: string; readonly readOnly?: true }) => string | undefined

type SdkTool = NonNullable<Parameters<typeof createSdkMcpServer>[0]['tools']>[number]

/** A tool as a server takes it; nothing for an agent that doesn't get it. */
export type Tool = (caller: Caller, guard: Guard) => SdkTool | undefined

export const defineTool =
  <Shape extends z.ZodRawShape>(definition: Definition<Shape>): Tool =>
  (caller, guard) => {
    const { name, description, input, readOnly, alwaysLoad, offered, run } = definition
    if (offered && !offered(caller)) return undefined
    const answer = async (given: object): Promise<Answer> => {
      const refused = guard(definition)
      try {
        // The server has checked the input against its shape.
        return refused ? refusal(refused) : await run(caller, given as z.output<z.ZodObject<Shape>>)
      } catch (error) {
        console.error(`The tool ${name} failed`, error)
        return refusal(`That didn't work: ${messageOf(error)}`)
      }
    }
    return tool(name, description, input, async given => resultOf(await answer(given)), {
      alwaysLoad,
      ...(readOnly && { annotations: { readOnlyHint: true } }),
    })
  }

/** For `offered`. */
export const inFocusedView = (): boolean => appView() === 'simple'

/** A server can be connected only once, so each turn and each session gets its own. */
export const toolServer = (name: string, tools: readonly Tool[], caller: Caller, guard: Guard): ToolServer =>
  createSdkMcpServer({ name, version: '1.0.0', tools: tools.flatMap(each => each(caller, guard) ?? []) })

/** A program may still call after its turn was stopped, or between turns. Nothing changes by that. */
export const outsideTurn = ({ office, agent }: Caller): string | undefined =>
  office.disposed || !agent.turn || agent.abort?.signal.aborted
    ? 'Your turn has ended, so nothing was changed. Stop here.'
    : undefined

/** Half an emoji, as of a web page's text that was cut, would have the model's service refuse all later turns of the chat. */
const resultOf = (answer: Answer): CallToolResult =>
  'content' in answer
    ? answer
    : { content: [{ type: 'text', text: soundText(answer.text) }], ...(answer.isError && { isError: true }) }
