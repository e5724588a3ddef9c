/*
 * Offers the page its calls about projects, from creating and detecting them to their settings and
 * runners, as requests, along with an event for when projects change.
 */
import { event, request } from './socket'

/**
 * `index.ts` spreads this group near the front, so a member of the same name in a later group
 * would silently replace the one here.
 */
export const projectsApi = {
  onProjectsChanged: event('projects:changed'),
  createProject: request('project:create'),
  formerProject: request('project:former'),
  createSampleProject: request('project:sample'),
  pickFolder: request('project:pickFolder'),
  defaultWorkspaceRoot: request('project:defaultRoot'),
  removeProject: request('project:remove'),
  renameProject: request('project:rename'),
  setPinned: request('project:pin'),
  setRunner: request('project:runner'),
  sshHosts: request('ssh:hosts'),
  testRunner: request('ssh:test'),
  launchCloud: request('cloud:launch'),
  getEnv: request('project:env'),
  projectTools: request('project:tools'),
  detectProject: request('project:detect'),
  detectParts: request('project:parts'),
  getProjectSettings: request('project:settings:get'),
  setProjectSettings: request('project:settings:set'),
}
