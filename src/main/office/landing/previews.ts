/** A card's site, live: by the project's dev server in the card's folder, or from what its build made. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { endOfText } from '../../../shared/basics/cutText'
import { messageOf } from '../../../shared/basics/messageOf'
import type { CardPreview } from '../../../shared/channels/preview'
import { previewPlan } from '../../../shared/landing/outcome'
import { devServerIn, devStopIn, type DevServer } from '../../checks/devServers'
import { closeSites, serveFolder } from '../../checks/servedSites'

/** Never fails: what went wrong is in the answer. */
export const startCardPreview = async (
  projectId: string,
  folder: string,
  { dev }: Pick<ProjectSettings, 'dev'>,
  onChange: () => void,
): Promise<CardPreview> => {
  const plan = previewPlan(dev, path => existsSync(join(folder, path)))
  try {
    if (plan.kind === 'none') return plan
    if (plan.kind === 'build') return { kind: 'build', url: await serveFolder(join(folder, plan.dir)) }
    return await previewBy(
      devServerIn(projectId, { cwd: folder, command: plan.command, url: plan.url }, onChange),
      plan.url,
    )
  } catch (error) {
    return { kind: plan.kind, error: messageOf(error) }
  }
}

/** Ends the previews that run from a folder. Wait for it before the folder goes. */
export const stopPreviewIn = async (folder: string): Promise<void> => {
  await Promise.all([devStopIn(folder), closeSites(folder)])
}

export const stopAllPreviews = (): void => void closeSites()

/** Whether anything answers at an address within so long, whatever it says. */
const answers = async (url: string, ms: number, isHopeless = (): boolean => false): Promise<boolean> => {
  for (const until = Date.now() + ms; Date.now() < until && !isHopeless(); await pause(400)) {
    try {
      const response = await fetch(url, { redirect: 'manual', signal: AbortSignal.timeout(2000) })
      await response.body?.cancel()
      return true
    } catch {
      // It may still be building.
    }
  }
  return false
}

const FIRST_ANSWER_MS = 30_000

const previewBy = async (server: DevServer, url: string): Promise<CardPreview> => {
  // Until then the address may still be answered from another card's folder.
  await server.started
  const answered = await answers(url, FIRST_ANSWER_MS, () => server.problem !== undefined)
  if (server.problem) return { kind: 'dev', error: endOfText(server.log(), 1000) }
  return { kind: 'dev', url, ...(!answered && { starting: true }) }
}
