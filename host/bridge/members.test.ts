/*
 * Checks in both directions that the channels named by the bridge's members match the keys of the
 * host's handler tables, so that a channel added on one side alone fails.
 */
import { expect, test } from 'vitest'
import { handlers } from '@/host/ipc'
import { notices } from '@/host/ipc/app'
import { memberGroups, topLevelMembers } from './members'

const channelsOf = (...kinds: string[]) =>
  [topLevelMembers, ...Object.values(memberGroups)]
    .flatMap((group) => Object.values(group))
    .filter(({ kind }) => kinds.includes(kind))
    .map(({ channel }) => channel)

test('every member has a handler, and every handler but the generic one a member', () => {
  // `db:backup` is added by hand because it has no member.
  expect(new Set([...channelsOf('request', 'packed'), 'db:backup'])).toEqual(
    new Set(Object.keys(handlers)),
  )
  expect(new Set(channelsOf('notice'))).toEqual(new Set(Object.keys(notices)))
})
