/**
 * Whether another till of the store has made the combo. Head office files a combo under the till that
 * sends it, and would take another till's for a new one. A pulled combo has its cloud id for its id;
 * a till that was made from another's backup knows the last one that came with it.
 */
export const isOtherTillsCombo = (row: string): string =>
  `(${row}.server_id IS NOT NULL AND (${row}.server_id = ${row}.id OR ${row}.id <= COALESCE(
     (SELECT CAST(value AS INTEGER) FROM sync_config WHERE key = 'lastInheritedCombo'), 0)))`
