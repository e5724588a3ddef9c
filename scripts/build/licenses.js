/** The list that the app's About page shows: the software it is built with and its colour themes, with their licences. */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { runnerImport } from 'vite'
import { OUT, PROJECT } from './parts.js'

/** Each bundle notes its packages here, beside its own files. */
export const BUNDLED = 'licenses.json'

/** @typedef {{ name: string, version: string, identifier: string | null, text: string | null }} Bundled */
/** @typedef {import('../../src/shared/channels/app').Acknowledgement} Acknowledgement */

/**
 * Puts the list together from what the bundles noted. A build beside the app's own may hold some of them only.
 *
 * @param {string} build its folder
 */
export const writeLicenses = async build => {
  const folder = join(PROJECT, build, 'licenses')
  mkdirSync(folder, { recursive: true })
  const notes = ['main', 'window'].map(
    part => [build, OUT].map(out => join(PROJECT, out, part, BUNDLED)).find(existsSync) ?? [],
  )
  const list = [...(await themes()), ...software(notes.flat())]
  writeFileSync(join(folder, 'THIRD_PARTY_LICENSES.json'), JSON.stringify(list))
}

/** @type {(notes: readonly string[]) => Acknowledgement[]} */
const software = notes => {
  /** @type {Bundled[]} */
  const bundled = notes.flatMap(readJson)
  /** @type {Record<string, { version?: string }>} */
  const installed = readJson(join(PROJECT, 'package-lock.json')).packages
  /** @type {Map<string, Acknowledgement>} */
  const list = new Map()
  /** @type {(name: string, folder: string, known?: Bundled) => void} */
  const add = (name, folder, known) => {
    const entry = acknowledge(name, join(PROJECT, folder), known)
    list.set(`${name} ${entry.version}`, entry)
  }
  for (const known of bundled) {
    const [folder = `node_modules/${known.name}`] =
      Object.entries(installed).find(
        ([path, { version }]) => path.endsWith(`node_modules/${known.name}`) && version === known.version,
      ) ?? []
    add(known.name, folder, known)
  }
  // What no bundle lists is read from its own folder as the app runs, or is no code, such as a font.
  const names = new Set(bundled.map(({ name }) => name))
  for (const name of Object.keys(readJson(join(PROJECT, 'package.json')).dependencies)) {
    if (!names.has(name)) add(name, `node_modules/${name}`)
  }
  const all = [...list.values()].toSorted((one, other) => one.name.localeCompare(other.name, 'en'))
  // Some packages only name their licence. Where its text has no names in it, another package's is the same.
  const apache = all.find(({ license, text }) => license === 'Apache-2.0' && text)?.text ?? ''
  return all.map(entry => (entry.text || entry.license !== 'Apache-2.0' ? entry : { ...entry, text: apache }))
}

/** @type {(name: string, folder: string, known?: Bundled) => Acknowledgement} */
const acknowledge = (name, folder, known) => {
  const about = readJson(join(folder, 'package.json'))
  return {
    name,
    version: about.version,
    license: licenseName(known?.identifier ?? about.license),
    url: pageOf(about) ?? '',
    text: known?.text ?? licenseText(folder),
  }
}

/** @type {(identifier?: string) => string} */
const licenseName = identifier => (!identifier || /^see license/i.test(identifier) ? 'Own terms' : identifier)

/** @type {(folder: string) => string} */
const licenseText = folder => {
  const file = readdirSync(folder).find(name => /^licen[cs]e/i.test(name))
  return file ? readFileSync(join(folder, file), 'utf8') : ''
}

/**
 * A package's page: its own, or that of its sources, which is written in many ways.
 *
 * @type {(about: { homepage?: string, repository?: string | { url?: string } }) => string | undefined}
 */
const pageOf = ({ homepage, repository }) => {
  const source = typeof repository === 'string' ? repository : repository?.url
  const page = source
    ?.replace(/^(?:github:)?([\w.-]+\/[\w.-]+)$/, 'https://github.com/$1')
    .replace(/^git\+/, '')
    .replace(/^(?:git|ssh|http):\/\/(?:git@)?/, 'https://')
    .replace(/\.git$/, '')
  return [homepage, page].find(address => address?.startsWith('https://'))
}

/** @type {() => Promise<Acknowledgement[]>} */
const themes = async () => {
  /** @type {{ module: typeof import('../../src/shared/app/themes') }} */
  const { module } = await runnerImport(join(PROJECT, 'src/shared/app/themes.ts'), { configFile: false })
  return module.COLOR_THEMES.flatMap(({ label, credit }) => {
    if (!credit) return []
    const { license, url, source, holder } = credit
    return { name: label, license, url, source, text: `${holder}\n\n${MIT}` }
  })
}

/** All credited themes have this licence. */
const MIT = `Permission is hereby granted, free of charge, to any person obtaining a copy of this software and associated documentation files (the "Software"), to deal in the Software without restriction, including without limitation the rights to use, copy, modify, merge, publish, distribute, sublicense, and/or sell copies of the Software, and to permit persons to whom the Software is furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM, OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE SOFTWARE.`

/** @type {(file: string) => any} */
const readJson = file => JSON.parse(readFileSync(file, 'utf8'))
