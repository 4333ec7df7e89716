/*
 * Compares the table of functions with the host's handlers in both directions, so that a channel
 * missing on either side fails the test.
 */
import { expect, test } from 'vitest'
import { handlers } from '@/host/ipc'
import { notices } from '@/host/ipc/app'
import { functionGroups, topLevelFunctions } from './functions'

/**
 * Two functions may share a channel, hence the sets below.
 */
const channelsOf = (...kinds: string[]) =>
  [topLevelFunctions, ...Object.values(functionGroups)]
    .flatMap((group) => Object.values(group))
    .filter(({ kind }) => kinds.includes(kind))
    .map(({ channel }) => channel)

test('every function has a handler, and every handler but the generic one a function', () => {
  expect(new Set([...channelsOf('request', 'packed'), 'db:backup'])).toEqual(
    new Set(Object.keys(handlers)),
  )
  expect(new Set(channelsOf('notice'))).toEqual(new Set(Object.keys(notices)))
})
