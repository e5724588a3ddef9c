/** The symbols whose names are like a word, in every project that the server has loaded. */
import { pathToFileURL } from 'node:url'
import type { Location, SymbolInformation } from 'vscode-languageserver-protocol'
import type { LspClient } from '../servers/lspClient'

type FoundSymbol = Pick<SymbolInformation, 'name' | 'containerName' | 'location'>

/**
 * The server that stands in front of an older compiler searches only the project of whichever file it touched last.
 * So there the compiler is asked directly.
 */
export const searchSymbols = async (client: LspClient, name: string): Promise<readonly FoundSymbol[]> => {
  if (!client.commands.includes(TO_COMPILER)) {
    return (await client.request<readonly FoundSymbol[] | null>('workspace/symbol', { query: name })) ?? []
  }
  const answer = await client.request<{ readonly body?: readonly CompilerSymbol[] } | null>(
    'workspace/executeCommand',
    { command: TO_COMPILER, arguments: ['navto', { searchValue: name }] },
  )
  return (answer?.body ?? []).map(symbol => ({ name: symbol.name, location: locationOf(symbol) }))
}

const TO_COMPILER = 'typescript.tsserverRequest'

/** Both count from 1. */
type CompilerPlace = { readonly line: number; readonly offset: number }

type CompilerSymbol = {
  readonly name: string
  readonly file: string
  readonly start: CompilerPlace
  readonly end: CompilerPlace
}

const locationOf = ({ file, start, end }: CompilerSymbol): Location => {
  const position = ({ line, offset }: CompilerPlace) => ({ line: line - 1, character: offset - 1 })
  return { uri: pathToFileURL(file).href, range: { start: position(start), end: position(end) } }
}
