import { unique } from '../../../shared/basics/lists'
import { isInside } from '../commandLine/paths'
import { reach } from '../commandLine/reach'
import type { Ground } from '../scene'
import { wholePath } from './places'

/**
 * The places in the person's other projects that a text names, such as a program's: by their names, or by a pattern that
 * finds them. It runs in the step's folder.
 */
export const otherProjectsIn = (written: string, ground: Ground): readonly string[] => {
  const { places, disk, allowance } = ground
  const names = places.otherProjects.map(project => project.slice(project.lastIndexOf('/') + 1))
  const text = written.replaceAll(LISTED, '"$<folder>/*"')
  const mayLeadThere = (part: string) => PATTERN.test(part) || names.some(name => part.includes(name))
  if (!mayLeadThere(text)) return []
  allowance.spend('programCharacter', 2 * text.length)
  const path = pathWith(unique(places.otherProjects.flatMap(project => project.split('/'))))
  return unique([text, text.replaceAll(JOINED, '/')].flatMap(each => each.match(path) ?? []))
    .filter(mayLeadThere)
    .map(found => wholePath(found, ground))
    .flatMap(found =>
      places.otherProjects
        .filter(project => reach(found, project, disk) === 'inside')
        .map(project => (isInside(found, [project], disk) ? found : project)),
    )
}

/** A pattern for folders beside the step's own, or in the home folder. In most programs, others are no paths. */
const PATTERN = /(?:\.\.|~|HOME\}?)\/[^\s"'`]{0,1000}[*?]/

/** A folder of which a program goes through all that lies in it. */
const LISTED =
  /(?:(?:listdir|scandir|walk|readdir(?:Sync)?)\(|Path\((?=[^()]{1,1000}\)\.(?:iterdir|r?glob)\())["'`](?<folder>[^"'`]{1,1000})["'`]/g

/** Between the parts of a path that a program puts together. */
const JOINED = /["'`]\)?\s{0,9}[,/+]\s{0,9}["'`]\/?/g

/** A path that leads up from the folder, or from the home folder, or is whole. Clients' folders have names of several words. */
const pathWith = (names: readonly string[]): RegExp => {
  const known = names.filter(name => ENDS_PATH.test(name)).map(name => name.replaceAll(/\W/g, '\\$&'))
  const part = [...known, String.raw`[^\s"'${'`'};|()<>,:]`].join('|')
  return new RegExp(String.raw`(?:\.\.|~|\$HOME|\$\{HOME\})?\/(?:${part}){1,1000}`, 'g')
}

const ENDS_PATH = /[\s"'`;|()<>,:]/
