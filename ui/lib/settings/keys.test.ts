/*
 * Sends stored texts through the fields of the settings keys and back, to fix what each key makes
 * of odd or absent texts. The key groups are merged into one record, so a case needs only its key.
 * The other tests cover what a cleared box is saved as, and that forms do not share the default
 * lists.
 */
import { expect, test, vi } from 'vitest'
import { textsOf, valuesOf, type Fields } from './fields'
import { defaultHotkeys } from './hotkeys'
import {
  callNumberKeys,
  cashierKeys,
  customerNoKeys,
  logKeys,
  memberKeys,
  storeKeys,
  systemKeys,
} from './keys'

const keys: Fields = {
  ...storeKeys,
  ...systemKeys,
  ...cashierKeys,
  ...memberKeys,
  ...customerNoKeys,
  ...callNumberKeys,
  ...logKeys,
}

// `points_ratio` must be above zero, so a stored `0` reads as 1 and is saved as `1`, while
// `call_number_volume` may be 0 and keeps it. An `undefined` at the end means that no text is
// written for the key.
test.each([
  ['decimal_places', '0', '0'],
  ['stock_warning_threshold', '0', '0'],
  ['call_number_volume', '0', '0'],
  ['points_ratio', '0', '1'],
  ['points_deduction_ratio', '0', '100'],
  ['tax_rate', 'null', '0'],
  ['enable_points', '1', 'true'],
  ['enable_points', '0', 'false'],
  ['enable_auto_upgrade', null, 'false'],
  ['enable_stock', '0', 'true'],
  ['auto_reduce_stock', '1', 'false'],
  ['auto_launch', '1', 'true'],
  ['call_number_enabled', 'true', '1'],
  ['call_number_show_on_customer_screen', '0', '0'],
  ['font_size', '16', '16'],
  ['customer_no_prefix_member', '', 'M'],
  ['log_retention_days', '-1', '-1'],
  // Either would expire every row.
  ['log_retention_days', '0', '365'],
  ['log_retention_days', '-5', '365'],
  ['quick_amounts', '[5,"x"]', '[10,20,50,100,200,500]'],
  ['business_hours', '18:00-02:00', '18:00-02:00'],
  ['business_hours_weekly', '[{"dayIndex":0}]', undefined],
  ['member_upgrade_rules', '[{"level_id":9007199254740993}]', '[{"level_id":"9007199254740993"}]'],
])('%s stored as %j is saved as %j', (key, stored, saved) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(textsOf(keys, valuesOf(keys, { [key]: stored }))[key]).toBe(saved)
})

test('an emptied box is stored as the default of its key', () => {
  // Null and undefined both become the empty text on writing, which then reads as the default.
  const emptied = { lock_timeout: null, points_ratio: null, call_number_voice_name: undefined }
  expect(textsOf(keys, { ...valuesOf(keys), ...emptied })).toMatchObject({
    lock_timeout: '15',
    points_ratio: '1',
    call_number_voice_name: '',
  })
})

test('editing the hot keys of a form leaves the defaults alone', () => {
  // Were the list not cloned on reading, this would switch off F1 in the defaults themselves.
  valuesOf(cashierKeys).hotkey_config[0].enabled = false
  expect(defaultHotkeys[0].enabled).toBe(true)
})
