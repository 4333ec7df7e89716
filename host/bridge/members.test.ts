import { expect, test } from 'vitest'
import { handlers } from '@/host/ipc'
import { memberGroups, topLevelMembers } from './members'

test('every member has a handler, and every handler but the generic one a member', () => {
  const members = [topLevelMembers, ...Object.values(memberGroups)].flatMap((group) =>
    Object.values(group),
  )
  const channels = members
    .filter(({ kind }) => kind === 'request' || kind === 'packed')
    .map(({ channel }) => channel)
  expect(new Set([...channels, 'db:backup'])).toEqual(new Set(Object.keys(handlers)))
})
