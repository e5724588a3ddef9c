/** The channels that look at what a project's folder holds, and at the tools that this computer has. */
import { detectParts, detectProject, instructionFiles } from '../agents/detection'
import { folderOf } from '../app/projects/projects'
import { detectTools } from '../runtimes/detectTools'
import { handle } from './channels'

export const registerDetection = (): void => {
  handle('project:detect', projectId => detectProject(folderOf(projectId)))
  handle('project:parts', async projectId => {
    const folder = folderOf(projectId)
    return { parts: await detectParts(folder), ...instructionFiles(folder) }
  })
  handle('setup:tools', () => detectTools())
}
