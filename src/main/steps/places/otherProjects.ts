import { isInside } from '../commandLine/paths'
import type { Ground } from '../scene'
import { wholePath } from './places'

/** The places in the person's other projects that a text names, such as a program's. It runs in the step's folder. */
export const otherProjectsIn = (text: string, ground: Ground): readonly string[] => {
  const { places, disk, allowance } = ground
  const names = places.otherProjects.map(project => project.slice(project.lastIndexOf('/') + 1))
  const mayLeadThere = (part: string) => names.some(name => part.includes(name))
  if (!mayLeadThere(text)) return []
  allowance.spend('programCharacter', text.length)
  return (text.match(PATH) ?? [])
    .filter(mayLeadThere)
    .map(path => wholePath(path, ground))
    .filter(path => isInside(path, places.otherProjects, disk))
}

/** One that leads up from the folder, or from the home folder, or is whole. */
const PATH = /(?:\.\.|~|\$HOME|\$\{HOME\})?\/[^\s"'`;|()<>,:]{1,1000}/g
