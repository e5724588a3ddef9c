import { expect, it } from 'vitest'
import { readDriveCommand } from './driveCommand'

const members = ['Sam', 'Sam Lee', 'Anna', 'Ann', 'Agent 47', 'Jo (Ops)', 'Zoë', 'Sam'].map(
  (name, index) => ({
    userId: `${name} ${index}`,
    name,
    role: 'member',
  }),
)

it.each([
  ['@Sam', [], 'Sam 0', 60],
  ['@sam 30', [], 'Sam 0', 30],
  ['30 minutes for @Sam', [], 'Sam 0', 30],
  ['@Sam Lee 15', [], 'Sam Lee 1', 15],
  ['@Ann 15', [], 'Ann 3', 15],
  ['@Anna', [], 'Anna 2', 60],
  ['@Agent 47', [], 'Agent 47 4', 60],
  ['@Agent 47 20', [], 'Agent 47 4', 20],
  ['@Jo (Ops), 5', [], 'Jo (Ops) 5', 5],
  ['@Zoë 90', [], 'Zoë 6', 90],
  // Picked from the menu: the other of two with one name, and a shorter name before a word that completes another.
  ['@Sam 30', ['Sam 7'], 'Sam 7', 30],
  ['@Sam Lee 30', ['Sam 0'], 'Sam 0', 30],
  // Picked, and then written over.
  ['@Ann 30', ['Anna 2'], 'Ann 3', 30],
])('reads "%s" with %j picked', (said, picked, userId, minutes) => {
  const command = readDriveCommand(said, members, picked)
  expect(command).toMatchObject({ driver: { userId }, minutes })
})

it.each(['', '30', 'Sam 30', '@Annabel', '@Samuel 10', '@'])('finds nobody in "%s"', said => {
  expect(readDriveCommand(said, members)).toBeUndefined()
})
