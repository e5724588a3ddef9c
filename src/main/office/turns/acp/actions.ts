/** What a program is about to do, in the names of Claude Code's tools: those are what the checks of a step know. */
import { resolve } from 'node:path'
import { unique } from '../../../../shared/basics/lists'
import { fieldsOf, isText } from '../../../../shared/basics/shapes'
import { serverTool } from '../../../../shared/permissions/tools'
import { textOf } from '../../../runtimes/acp/protocol'
import type { StepInput } from '../../../steps/scene'
import type { AcpCall } from './acpCall'

export type ToolUse = { readonly tool: string; readonly input: StepInput }

export type Action = {
  readonly callId: string
  /** All that it does. */
  readonly steps: readonly ToolUse[]
  /** What the person is asked about. */
  readonly shown: ToolUse
  readonly startsIn: string | undefined
  /** The files that it changes, if it is a change at all, and how many of them it deletes. */
  readonly changes?: readonly string[] | undefined
  readonly deletes?: number
  /** It is a read of files, not just a call that names some. */
  readonly isRead?: boolean
  /** The tool server that it calls, when that is all it does. */
  readonly server?: string | undefined
}

/** A call that a program asks permission for. */
export const actionOfCall = (call: AcpCall): Action => {
  const { id: callId, title, kind, paths, command, serverCall, startsIn, isChange } = call
  const given = call.input ?? { locations: paths.map(path => ({ path })) }
  const input = command === undefined ? given : { ...given, command }
  const shown = (kind === 'edit' && editOfOne(paths, input)) || { tool: title ?? kind ?? 'Tool', input }
  const steps: ToolUse[] = paths.map(path => {
    if (isChange) return edit(path)
    return kind === 'search' ? { tool: 'Grep', input: { path } } : read(path)
  })
  if (command !== undefined) steps.push({ tool: 'Bash', input: { command } })
  if (serverCall)
    steps.push({ tool: `mcp__${serverCall.server}__${serverCall.tool}`, input: serverCall.input })
  if (kind === 'fetch') steps.push({ tool: 'WebFetch', input: { url: textOf(call.input?.url) } })
  return {
    callId,
    steps: steps.length ? steps : [isChange ? edit('') : shown],
    shown,
    startsIn,
    changes: isChange ? paths : undefined,
    deletes: kind === 'delete' ? paths.length : 0,
    isRead: kind === 'read',
    server: steps.length === 1 ? serverCall?.server : undefined,
  }
}

/** A step that Codex tells its hook of. Paths that aren't whole lead on from the folder, unless it names another. */
export const actionOfHook = (told: unknown, folder: string): Action => {
  const { tool_name: tool, tool_input, tool_use_id: callId, cwd } = fieldsOf(told)
  if (!isText(tool) || !isText(callId)) throw new Error('The hook was told of no step.')
  const input = fieldsOf(tool_input)
  const startsIn = resolve(folder, textOf(cwd) ?? '')
  if (tool !== 'apply_patch') {
    const step = tool === 'view_image' ? read(resolve(startsIn, textOf(input.path) ?? '')) : { tool, input }
    return { callId, steps: [step], shown: step, startsIn, server: serverTool(tool)?.server }
  }
  const patch = textOf(input.command) ?? ''
  const heads = [...patch.matchAll(/^\s*\*\*\* (Add File|Update File|Delete File|Move to): (.+)$/gm)]
  const changes = unique(heads.map(([, , path = '']) => resolve(startsIn, path.trim())))
  return {
    callId,
    steps: changes.length ? changes.map(edit) : [edit('')],
    shown: editOfOne(changes, { patch }) ?? { tool: 'Edit files', input: { files: changes, patch } },
    startsIn,
    changes,
    deletes: heads.filter(([, does]) => does === 'Delete File').length,
  }
}

/** A step that the hook refused, as the call that Codex would have told of. */
export const refusedCall = ({ callId, shown: { tool, input }, changes }: Action, why: string): StepInput => ({
  sessionUpdate: 'tool_call',
  toolCallId: callId,
  kind: changes ? 'edit' : tool === 'Bash' ? 'execute' : 'other',
  title: textOf(input.command ?? input.file_path) ?? tool,
  rawInput: input,
  rawOutput: why,
  status: 'failed',
})

/** Programs title an edit by its path or not at all. As this tool, the person reads it as any other agent's. */
const editOfOne = ([path, another]: readonly string[], input: StepInput): ToolUse | undefined =>
  path && !another ? { tool: 'Edit', input: { ...input, file_path: path } } : undefined

const edit = (path: string): ToolUse => ({ tool: 'Edit', input: { file_path: path } })
const read = (path: string): ToolUse => ({ tool: 'Read', input: { file_path: path } })
