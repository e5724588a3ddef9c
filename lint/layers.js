/**
 * Who may import whom. A folder that is not listed may import anything.
 * The first matching folder counts.
 */
const MAY_IMPORT = {
  'src/shared': ['src/shared'],
  'src/bridge': ['src/bridge', 'src/shared'],
  'src/window': ['src/window', 'src/shared', 'src/bridge'],
  'src/shell': ['src/shell', 'src/shared'],
  'src/main': ['src/main', 'src/shell', 'src/shared'],
}

/** The engine's floors, from the top. A floor imports only itself and those below; the rest is the ground floor. */
const FLOORS = [['index.ts', 'app', 'ipc', 'server'], ['office']]

const floorOf = path => {
  const floor = FLOORS.findIndex(rooms => rooms.includes(path.split('/')[2]))
  return floor < 0 ? FLOORS.length : floor
}

/** The orders that the browser takes. */
const BROWSER_PROTOCOL = 'devtools-protocol'

/** The path of a file from the project's folder, with forward slashes. */
const projectPath = file => {
  const path = file.replaceAll('\\', '/')
  const start = path.lastIndexOf('/src/')
  return start < 0 ? undefined : path.slice(start + 1)
}

const layerOf = path => Object.keys(MAY_IMPORT).find(layer => path.startsWith(`${layer}/`))

/** Where a relative import leads, as a path from the project's folder. */
const target = (from, specifier) => {
  const parts = from.split('/').slice(0, -1)
  for (const part of specifier.split('/')) {
    if (part === '..') parts.pop()
    else if (part !== '.') parts.push(part)
  }
  return parts.join('/')
}

const imports = {
  create(context) {
    const from = projectPath(context.filename)
    const layer = from && layerOf(from)
    if (!layer || /\.test\.tsx?$/.test(from)) return {}
    const check = node => {
      const specifier = node.source?.value
      if (typeof specifier !== 'string') return
      if (specifier.startsWith(BROWSER_PROTOCOL) && layer !== 'src/shell') {
        context.report({ node, message: 'Only src/shell may give the browser orders.' })
      }
      if (!specifier.startsWith('.')) return
      const to = target(from, specifier)
      const allowed = MAY_IMPORT[layer].some(folder => to === folder || to.startsWith(`${folder}/`))
      if (!allowed && to.startsWith('src/')) {
        context.report({ node, message: `${layer} may not import ${to}.` })
      }
      if (layer === 'src/main' && to.startsWith('src/main/') && floorOf(to) < floorOf(from)) {
        context.report({
          node,
          message: `${to} lies on a higher floor: have what you need of it handed down.`,
        })
      }
      if (layer === 'src/window' && to.startsWith('src/bridge') && node.importKind !== 'type') {
        context.report({ node, message: 'The window may import only the type of the bridge.' })
      }
    }
    return {
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    }
  },
}

/** What lies outside the shell, finds and starts programs on disk, and must know the system for it. */
const KNOWS_PROGRAMS = ['src/main/runtimes/']

const platform = {
  create(context) {
    const from = projectPath(context.filename)
    if (!from || from.startsWith('src/shell/') || KNOWS_PROGRAMS.some(path => from.startsWith(path)))
      return {}
    return {
      MemberExpression(node) {
        if (node.object.name === 'process' && node.property.name === 'platform') {
          context.report({ node, message: 'Only src/shell may ask which operating system this is.' })
        }
      },
    }
  },
}

/** As words of a sentence: a rule about programs may well name them alone. */
const ONLY_ON_MACOS =
  /\b(this|your|the|my|their|owner's|person's|user's)\s+Mac\b|\bin\s+Finder\b|\bmacOS\s+keychain\b/

const words = {
  create(context) {
    const from = projectPath(context.filename)
    if (!from || /\.test\.tsx?$/.test(from) || from === 'src/shared/app/systemWords.ts') return {}
    const check = (node, text) => {
      if (typeof text !== 'string' || !ONLY_ON_MACOS.test(text)) return
      context.report({
        node,
        message: 'Only true on macOS: take the word from SYSTEM in shared/app/systemWords.ts.',
      })
    }
    return {
      Literal: node => check(node, node.value),
      JSXText: node => check(node, node.value),
      TemplateElement: node => check(node, node.value.raw),
    }
  },
}

export default { meta: { name: 'halvo' }, rules: { imports, platform, words } }
