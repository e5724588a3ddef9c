/**
 * A Python environment of a checkout's own, as a layer over the person's. Their packages are there to import, and whatever
 * is installed stays in the checkout. What the repository itself has installed to be edited in place names its folder by the
 * full path: here that becomes the checkout's.
 */
import { constants, existsSync, statSync } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, readlink, stat, symlink, writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { PRODUCT_ID } from '../../../../shared/app/brand'
import { unique } from '../../../../shared/basics/lists'
import { isWithin, realPath } from '../../../files/isWithin'
import { ignoredIn } from '../../repository'
import { linkFolder } from './linkFolder'
import type { OwnCode } from './ownCode'

export const layerPython = async (from: string, to: string, findOwn: OwnCode): Promise<void> => {
  const sources = new Map<string, string>()
  const ownCode: OwnCode = path => {
    const own = findOwn(path)
    if (own) sources.set(path, own)
    return own
  }
  const versions = (await readdir(join(from, 'lib'))).filter(name =>
    existsSync(join(from, 'lib', name, PACKAGES)),
  )
  if (!versions.length) throw new Error(`${from} has no Python packages.`)
  await mkdir(join(to, 'lib'), { recursive: true })
  await Promise.all([
    copyFile(join(from, SETTINGS), join(to, SETTINGS)),
    copyPrograms(from, to),
    ...versions.map(version => {
      const packages = join('lib', version, PACKAGES)
      return layerPackages(join(from, packages), join(to, packages), ownCode)
    }),
    linkFolder(from, to, {
      ownCode,
      takes: name => !['bin', 'lib', 'lib64', SETTINGS].includes(name),
      // Packages put their files into "share/jupyter/kernels" and the like.
      opens: (_, level) => level < 4,
    }),
    existsSync(join(from, 'lib64')) ? symlink('lib', join(to, 'lib64')) : undefined,
  ])
  await Promise.all(Array.from(sources, ([source, own]) => copyBuilt(source, own)))
}

/** A package may import what git ignores and its installation has made: its version, or what was compiled. */
const copyBuilt = async (source: string, own: string): Promise<void> => {
  if (!statSync(own).isDirectory()) return
  const built = (await ignoredIn(source)).filter(path => /\.(?:py|so)$/.test(path))
  const missing = built.filter(path => existsSync(dirname(join(own, path))) && !existsSync(join(own, path)))
  await Promise.all(
    missing.map(path => copyFile(join(source, path), join(own, path), constants.COPYFILE_FICLONE)),
  )
}

const PACKAGES = 'site-packages'
const SETTINGS = 'pyvenv.cfg'

/** Python adds the folders that these files name, and runs their imports, at each start. */
const START_FILE = /^[^.].*\.pth$/

/** Names the environments below. It is read first, since the others import what is in there. */
const LAYERS = `0_${PRODUCT_ID}.pth`

const layerPackages = async (from: string, to: string, ownCode: OwnCode): Promise<void> => {
  const [entries] = await Promise.all([
    readdir(from, { withFileTypes: true }),
    mkdir(to, { recursive: true }),
  ])
  const further = await readFile(join(from, LAYERS), 'utf8').catch(() => '')
  await writeFile(join(to, LAYERS), `${from}\n${further}`)
  await Promise.all(
    entries.map(async entry => {
      const [source, target] = [join(from, entry.name), join(to, entry.name)]
      if (entry.isSymbolicLink()) {
        const own = ownCode(realPath(source) ?? source)
        if (own) await symlink(own, target)
      } else if (START_FILE.test(entry.name) && entry.name !== LAYERS) {
        const lines = (await readFile(source, 'utf8')).split(/\r?\n/)
        for (const line of lines)
          for (const name of importedBy(line)) await copyFinder(from, to, name, ownCode)
        await writeFile(target, lines.map(line => placeOn(line, from, ownCode)).join('\n'))
      }
    }),
  )
}

const importedBy = (line: string): readonly string[] =>
  /^import\s/.test(line) ? Array.from(line.matchAll(/\bimport\s+(\w+)/g), ([, name = '']) => name) : []

/** A line of such a file is a comment, an import, or a place to look for packages. */
const placeOn = (line: string, packages: string, ownCode: OwnCode): string => {
  if (!line.trim() || /^(?:#|import\s)/.test(line)) return line
  const place = resolve(packages, line)
  return ownCode(place) ?? place
}

/** Where packages lie in several places, a module with a list of them finds them. */
const copyFinder = async (from: string, to: string, name: string, ownCode: OwnCode): Promise<void> => {
  const text = await readFile(join(from, `${name}.py`), 'utf8').catch(() => '')
  const own = text.replaceAll(/(?<=(['"]))[^'"\n]+(?=\1)/g, path =>
    isAbsolute(path) ? (ownCode(path) ?? path) : path,
  )
  if (own !== text) await writeFile(join(to, `${name}.py`), own)
}

/** Scripts name the environment that they run in by its full path. */
const copyPrograms = async (from: string, to: string): Promise<void> => {
  const [source, target] = [join(from, 'bin'), join(to, 'bin')]
  const known = unique([from, realPath(from) ?? from])
  const moved = (text: string): string => known.reduce((moving, place) => moving.replaceAll(place, to), text)
  const [names] = await Promise.all([readdir(source), mkdir(target, { recursive: true })])
  await Promise.all(
    names.map(async name => {
      const [program, own] = [join(source, name), join(target, name)]
      const link = await readlink(program).catch(() => undefined)
      // "python" is a link to "python3", and that one to where Python itself is installed.
      if (link !== undefined) {
        const leadsTo = resolve(dirname(program), link)
        return symlink(isWithin(from, leadsTo) ? moved(link) : leadsTo, own)
      }
      const { size, mode } = await stat(program)
      const text = size < LONGEST_SCRIPT ? await readFile(program, 'utf8') : '\0'
      if (/[\0\uFFFD]/.test(text)) return symlink(program, own)
      await writeFile(own, moved(text), { mode })
    }),
  )
}

const LONGEST_SCRIPT = 200_000
