/** The symbols of one file, as a tree. */
import type { DocumentSymbol, Range, SymbolInformation } from 'vscode-languageserver-protocol'
import type { Service } from './service'

/** Lines and columns count from 1. */
export type Place = { readonly path: string; readonly line: number; readonly col: number }

export const documentSymbols = async (service: Service, path: string): Promise<readonly DocumentSymbol[]> => {
  await service.open(path)
  const { client } = service
  const found = await client.request<readonly (DocumentSymbol | SymbolInformation)[] | null>(
    'textDocument/documentSymbol',
    { textDocument: { uri: client.addressOf(path) } },
  )
  // Servers answer in one of two shapes. The flat one has a location and no children, so symbols
  // inside a container are dropped to leave the top level, and the whole range stands in for that
  // of the name.
  return (found ?? []).flatMap(symbol => {
    if (!('location' in symbol)) return symbol
    const { name, kind, containerName, location } = symbol
    return containerName ? [] : { name, kind, range: location.range, selectionRange: location.range }
  })
}

/** The symbols around a place, from the outermost to the innermost. */
export const symbolsAt = (symbols: readonly DocumentSymbol[], place: Place): readonly DocumentSymbol[] => {
  // A hit on a name wins over a range that merely encloses the place, and ends the descent.
  const named = symbols.find(({ selectionRange }) => holds(selectionRange, place))
  if (named) return [named]
  const around = symbols.find(({ range }) => holds(range, place))
  // Outside every symbol the list is empty, so callers must expect no innermost one.
  return around ? [around, ...symbolsAt(around.children ?? [], place)] : []
}

export const byLine = (symbols: readonly DocumentSymbol[]): readonly DocumentSymbol[] =>
  symbols.toSorted((one, other) => one.selectionRange.start.line - other.selectionRange.start.line)

export const kindOf = ({ kind }: DocumentSymbol): string => KINDS[kind] ?? 'symbol'

/** By the protocol's numbers. */
const KINDS: Readonly<Record<number, string>> = {
  2: 'module',
  5: 'class',
  6: 'method',
  7: 'property',
  8: 'field',
  9: 'constructor',
  10: 'enum',
  11: 'interface',
  12: 'function',
  13: 'variable',
  14: 'constant',
  22: 'enum member',
  23: 'struct',
  26: 'type',
}

const holds = ({ start, end }: Range, { line, col }: Place): boolean =>
  (line - 1 - start.line || col - 1 - start.character) >= 0 &&
  (line - 1 - end.line || col - 1 - end.character) <= 0
