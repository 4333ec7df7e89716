/*
 * Pins which action a key press finds, with other keys held or with the focus in a text field, and
 * what becomes of a stored list that is broken or has a key switched off. Presses are plain
 * objects, so no browser event is needed.
 */
import { expect, test } from 'vitest'
import { commonHotkeys, defaultHotkeys, findHotkey } from './hotkeys'
import { cashierKeys } from './keys'

/**
 * Taken from the settings field, so that the JSON check and the fallback to the defaults are
 * tested along with the lookup.
 */
const parseHotkeys = cashierKeys.hotkey_config.read

const press = (key: string, held = '', inField = false) => ({
  key,
  ctrlKey: held.includes('ctrl'),
  altKey: held.includes('alt'),
  shiftKey: held.includes('shift'),
  metaKey: false,
  inField,
})

test.each([
  ['F4', press('F4'), 'pending'],
  ['a function key whatever is held', press('F5', 'ctrl shift'), 'retrievePending'],
  ['Ctrl with a letter', press('m', 'ctrl'), 'freeOrder'],
  ['Ctrl and Shift together', press('M', 'ctrl shift'), undefined],
  ['F9 while typing', press('F9', '', true), 'selectMember'],
  ['a key that belongs to the field', press('F11', '', true), undefined],
  ['Ctrl+M while typing', press('m', 'ctrl', true), undefined],
  ['a plain letter', press('a'), undefined],
])('%s', (_name, key, action) => {
  expect(findHotkey(defaultHotkeys, key)?.action).toBe(action)
})

test('a switched-off key does nothing, and a broken list gives the default', () => {
  const off = defaultHotkeys.map((entry) => ({ ...entry, enabled: entry.key !== 'F4' }))
  expect(findHotkey(parseHotkeys(JSON.stringify(off)), press('F4'))).toBeUndefined()
  expect(parseHotkeys('{broken')).toEqual(defaultHotkeys)
  // Valid JSON but no array, so it is refused like the broken text.
  expect(parseHotkeys('{}')).toEqual(defaultHotkeys)
})

test('the tips list the common keys in keyboard order', () => {
  expect(commonHotkeys(defaultHotkeys).map(({ key }) => key)).toEqual([
    'F1',
    'F4',
    'F5',
    'F8',
    'F9',
    'F10',
    'F11',
    'F12',
  ])
})
