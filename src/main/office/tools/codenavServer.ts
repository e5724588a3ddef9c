/** The tools by which an agent finds its way in TypeScript and JavaScript. */
import { z } from 'zod'
import { MAX_REFS } from '../../code/navigation/questions'
import { type Caller, defineTool, outsideTurn, type ToolServer, toolServer } from './tool'

const target = z
  .string()
  .describe(
    'A symbol name ("pumpSprints", or "Office.pumpSprints") or a position "path/to/file.ts:line:col" (column optional).',
  )

/** `where` gives the folder that the agent works in at that moment. A checkout may lack the project's packages. */
export const codenavServer = (caller: Caller, where: () => string): ToolServer => {
  const { codenav, folder } = caller.office
  const tools = [
    defineTool({
      name: 'find_definition',
      description:
        "Find where a TypeScript/JavaScript symbol is defined: returns the file and line and the definition's source with a few lines of context. Prefer this over grep plus reading whole files.",
      input: { target },
      readOnly: true,
      run: async (_, { target }) => ({ text: await codenav.findDefinition(where(), target, [folder]) }),
    }),
    defineTool({
      name: 'find_references',
      description: `List every use of a TypeScript/JavaScript symbol as file:line plus that line of code (at most ${MAX_REFS}). Prefer this over grep to find call sites.`,
      input: { target },
      readOnly: true,
      run: async (_, { target }) => ({ text: await codenav.findReferences(where(), target, [folder]) }),
    }),
    defineTool({
      name: 'symbol_outline',
      description:
        "List a file's top-level symbols (and class/object members) with their line numbers, without reading the whole file.",
      input: { file: z.string().describe('Path relative to the project root') },
      readOnly: true,
      run: async (_, { file }) => ({ text: await codenav.symbolOutline(where(), file, [folder]) }),
    }),
  ]
  // A late call would start a server that nobody stops.
  return toolServer('codenav', tools, caller, () => outsideTurn(caller))
}
