/*
 * Offers the local branches, the default work branch and the stored choice, and tells in its hint
 * where cards will merge. It renders nothing until the repo's state is here and has git. A falsy
 * choice is passed on as undefined, which means whichever branch is checked out.
 */
import type { RepoState } from '../../../shared/channels/branches'
import { DEFAULT_WORK_BRANCH } from '../../../shared/git/workBranch'
import { useRepoState } from '../../code/useRepoState'
import { Select } from '../../ui/fields/Select'

type WorkBranchPickerProps = {
  readonly projectId: string
  readonly value: string | undefined
  readonly onChange: (branch: string | undefined) => void
}

/** Picks the branch on which the agents' work lands. One that isn't there yet is made when the settings are saved. */
export const WorkBranchPicker = ({ projectId, value = '', onChange }: WorkBranchPickerProps) => {
  const { state } = useRepoState(projectId)
  if (!state?.git) return null
  const { base } = state
  return (
    <Select
      label="Agents' work lands on"
      value={value}
      options={[{ value: '', label: 'Whichever branch is checked out' }, ...branchOptions(state, value)]}
      hint={
        value && value !== base
          ? `Each card's work merges into ${value}, never straight into ${base ?? 'main'}. Promote it from Overview when the checks pass.`
          : `Cards merge straight into ${value || 'the checked-out branch'}.`
      }
      onChange={branch => onChange(branch || undefined)}
    />
  )
}

/**
 * The set drops duplicates and keeps the order of insertion. With locals `main` and `dev` and a
 * stored `next`, the list is the default work branch, `main`, `dev`, `next`; the first and last
 * are labelled as new, because neither is among the locals.
 */
const branchOptions = ({ branches, base }: RepoState, value: string) => {
  const locals = branches.filter(({ remote }) => !remote).map(({ name }) => name)
  const names = new Set([
    ...(locals.includes(DEFAULT_WORK_BRANCH) ? [] : [DEFAULT_WORK_BRANCH]),
    ...locals,
    value,
  ])
  return [...names].filter(Boolean).map(name => ({
    value: name,
    label: locals.includes(name) ? name : `${name} (new, from ${base ?? 'the current branch'})`,
  }))
}
