import { resolvePath } from '../commandLine/paths'
import type { Language } from './languages'

const MOST_MODULES = 20

/** Where a program's file may lie when its name leaves out the ending, as modules' names do. */
export const fileCandidates = (
  path: string,
  lang: Language,
  folderFile = '__main__.py',
): readonly string[] => {
  if (lang === 'py') return [path, `${path}.py`, `${path}/${folderFile}`]
  if (lang !== 'js') return [path]
  return [path, ...JS_ENDINGS.map(ending => path + ending), `${path}/index.js`, `${path}/index.ts`]
}

const JS_ENDINGS = ['.js', '.mjs', '.cjs', '.ts', '.mts', '.jsx', '.tsx']

/** The business's own modules that a program imports, each looked for in these folders. */
export const localModules = (
  text: string,
  lang: Language,
  folders: readonly string[],
  isFile: (path: string) => boolean,
): readonly string[] => {
  const found = new Set<string>()
  for (const name of new Set(importedNames(text, lang))) {
    const module = [...new Set(folders)]
      .flatMap(folder => fileCandidates(resolvePath(folder, name), lang, '__init__.py'))
      .find(isFile)
    if (module !== undefined) found.add(module)
    if (found.size >= MOST_MODULES) break
  }
  return [...found]
}

/** How many names are looked for at most. Programs of people import far fewer. */
const MOST_NAMES = 200

const importedNames = (text: string, lang: Language): readonly string[] => {
  const names: string[] = []
  if (lang === 'js') {
    for (const [, , path = ''] of text.matchAll(JS_IMPORT)) {
      if (names.push(path) >= MOST_NAMES) break
    }
  }
  if (lang === 'py') {
    for (const [, from, imported = ''] of text.matchAll(PY_IMPORT)) {
      // "from scripts import send" may mean a module in that folder.
      const single = imported.split(',').map(name => name.trim().split(/\s/)[0]?.replace(/^\./, '') ?? '')
      const dotted = from === undefined ? single : [from, ...single.map(name => `${from}.${name}`)]
      names.push(...dotted.map(name => name.replace(/^\.+/, '').replaceAll('.', '/')))
      if (names.length >= MOST_NAMES) break
    }
  }
  return names.slice(0, MOST_NAMES).filter(Boolean)
}

const JS_IMPORT =
  /\b(?:require\s{0,9}\(|import\s{0,9}\(|from|import)\s{0,9}(["'`])(\.\.?\/[^"'`\n]{1,500})\1/g
const PY_IMPORT = /^[ \t]*(?:from[ \t]+([\w.]{1,500})[ \t]+)?import[ \t]+\(?([\w., \t]{1,500})/gm
