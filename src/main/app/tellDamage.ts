import { dirname } from 'node:path'
import { isWithin } from '../files/isWithin'
import { onDamagedFile } from '../files/readFile'
import type { Office } from '../office/office'
import { app, offices } from './state'

/**
 * From now on, a file that can't be read is told of in the chat of its project's lead, or else of any lead. What is met
 * before a project is open, such as damaged settings, the window itself tells.
 */
export const tellOfDamagedFiles = (): void => {
  onDamagedFile(({ file, message }) => {
    // A project that is opening has its office only after this step.
    queueMicrotask(() => {
      const open = [...offices.opened]
      const concerned = open.find(office => keeps(office, file)) ?? open[0]
      if (concerned) concerned.tellProblem(message)
      else app.problems = [...app.problems, message]
    })
  })
}

const keeps = ({ folder, stateFile }: Office, file: string): boolean =>
  isWithin(folder, file) || isWithin(dirname(stateFile), file)
