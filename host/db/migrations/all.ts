/*
 * Joins the numbered migrations into one ordered list of names and functions. The modules export
 * their work under the same name, `up`, so each import is renamed by its number. The list holds
 * the functions uncalled; whoever walks through it supplies the connection. Later steps build on
 * earlier ones: 064 adds `stock_deducted` to order_items and marks with 1 the lines that took from
 * stock, and 065 replaces that mark by the quantity, so such a line of 3 goes from 0 to 1 to 3.
 * The other way round, 065 would look for a column that 064 has yet to add.
 */
import type { Connection } from '@/host/db/connection'
import { up as up001 } from './001_init'
import { up as up002 } from './002_add_enable_dish_tags_setting'
import { up as up003 } from './003_add_cashier_size_setting'
import { up as up004 } from './004_add_printers_table'
import { up as up005 } from './005_add_print_history'
import { up as up006 } from './006_add_printer_paper_size'
import { up as up007 } from './007_add_printer_dpi'
import { up as up008 } from './008_update_templates_font_settings'
import { up as up009 } from './009_add_temp_dish_placeholder'
import { up as up010 } from './010_add_label_orientation'
import { up as up011 } from './011_add_auto_launch_setting'
import { up as up012 } from './012_add_customer_screen_settings'
import { up as up013 } from './013_add_more_label_templates'
import { up as up014 } from './014_add_performance_indexes'
import { up as up015 } from './015_add_marketing_activities'
import { up as up016 } from './016_add_stock_management'
import { up as up017 } from './017_add_scheduled_exports'
import { up as up018 } from './018_add_order_refund_columns'
import { up as up019 } from './019_add_sync_fields'
import { up as up020 } from './020_add_sync_log'
import { up as up021 } from './021_sync_dirty_triggers'
import { up as up022 } from './022_order_items_marketing_fields'
import { up as up023 } from './023_orders_refund_no'
import { up as up024 } from './024_dishes_remark'
import { up as up025 } from './025_cleanup_dishes_dead_fields'
import { up as up026 } from './026_tables_sync_fields'
import { up as up027 } from './027_order_items_sync_fix'
import { up as up028 } from './028_table_reservations_sync'
import { up as up029 } from './029_orders_points_refunded'
import { up as up030 } from './030_order_query_indexes'
import { up as up031 } from './031_member_transaction_anchor'
import { up as up032 } from './032_member_level_discount_unify'
import { up as up033 } from './033_inventory_settings_keys'
import { up as up034 } from './034_order_items_combo_group'
import { up as up035 } from './035_combo_packages_store_id'
import { up as up036 } from './036_reservation_enhance'
import { up as up037 } from './037_employee_security'
import { up as up038 } from './038_order_activity_attribution'
import { up as up039 } from './039_manager_backfill_completion'
import { up as up040 } from './040_employees_sync'
import { up as up041 } from './041_member_coupon_sync'
import { up as up042 } from './042_member_coupons_updated_at_trigger'
import { up as up043 } from './043_member_transactions_sync_updated_at'
import { up as up044 } from './044_stock_sync_columns'
import { up as up045 } from './045_shift_records_columns'
import { up as up046 } from './046_legacy_refund_backfill'
import { up as up047 } from './047_shift_records_sync'
import { up as up048 } from './048_shift_single_open_uk'
import { up as up049 } from './049_payment_transactions_backfill'
import { up as up050 } from './050_member_balance_split'
import { up as up051 } from './051_points_exchange_permission_backfill'
import { up as up052 } from './052_voucher_to_coupons_points_deduction'
import { up as up053 } from './053_dish_sync_tombstones'
import { up as up054 } from './054_refund_rows_redirty'
import { up as up055 } from './055_combo_sync_tombstones'
import { up as up056 } from './056_additional_fee_config_snapshot'
import { up as up057 } from './057_menu_statistics_manage_backup_backfill'
import { up as up058 } from './058_refund_type_split'
import { up as up059 } from './059_legacy_created_at_localtime'
import { up as up060 } from './060_member_levels_sync_columns'
import { up as up061 } from './061_combo_items_is_optional'
import { up as up062 } from './062_reservations_updated_index'
import { up as up063 } from './063_cloud_image_map'
import { up as up064 } from './064_order_items_stock_deducted'
import { up as up065 } from './065_weigh_decimal'
import { up as up066 } from './066_member_delete_manager_backfill'

/**
 * The name is how a database remembers the step, and `up` is the work, which gets an open
 * connection and answers nothing. A step therefore tells of a failure by throwing; a piece that
 * may fail alone belongs in `attempt` from the helpers. The pair is matched by position only: the
 * compiler accepts any `up` beside any name, so the number in the name and the number of the
 * function have to be kept equal by hand. With two functions swapped, a database would remember
 * one step while the work of another had been done.
 */
export type Migration = readonly [name: string, up: (db: Connection) => void]

/** Every migration in its order; the names are stored in every database and never change. */
export const migrations: readonly Migration[] = [
  ['001_init', up001],
  ['002_add_enable_dish_tags_setting', up002],
  ['003_add_cashier_size_setting', up003],
  ['004_add_printers_table', up004],
  ['005_add_print_history', up005],
  ['006_add_printer_paper_size', up006],
  ['007_add_printer_dpi', up007],
  ['008_update_templates_font_settings', up008],
  ['009_add_temp_dish_placeholder', up009],
  ['010_add_label_orientation', up010],
  ['011_add_auto_launch_setting', up011],
  ['012_add_customer_screen_settings', up012],
  ['013_add_more_label_templates', up013],
  ['014_add_performance_indexes', up014],
  ['015_add_marketing_activities', up015],
  ['016_add_stock_management', up016],
  ['017_add_scheduled_exports', up017],
  ['018_add_order_refund_columns', up018],
  ['019_add_sync_fields', up019],
  ['020_add_sync_log', up020],
  ['021_sync_dirty_triggers', up021],
  ['022_order_items_marketing_fields', up022],
  ['023_orders_refund_no', up023],
  ['024_dishes_remark', up024],
  ['025_cleanup_dishes_dead_fields', up025],
  ['026_tables_sync_fields', up026],
  ['027_order_items_sync_fix', up027],
  ['028_table_reservations_sync', up028],
  ['029_orders_points_refunded', up029],
  ['030_order_query_indexes', up030],
  ['031_member_transaction_anchor', up031],
  ['032_member_level_discount_unify', up032],
  ['033_inventory_settings_keys', up033],
  ['034_order_items_combo_group', up034],
  ['035_combo_packages_store_id', up035],
  ['036_reservation_enhance', up036],
  ['037_employee_security', up037],
  ['038_order_activity_attribution', up038],
  ['039_manager_backfill_completion', up039],
  ['040_employees_sync', up040],
  ['041_member_coupon_sync', up041],
  ['042_member_coupons_updated_at_trigger', up042],
  ['043_member_transactions_sync_updated_at', up043],
  ['044_stock_sync_columns', up044],
  ['045_shift_records_columns', up045],
  ['046_legacy_refund_backfill', up046],
  ['047_shift_records_sync', up047],
  ['048_shift_single_open_uk', up048],
  ['049_payment_transactions_backfill', up049],
  ['050_member_balance_split', up050],
  ['051_points_exchange_permission_backfill', up051],
  ['052_voucher_to_coupons_points_deduction', up052],
  ['053_dish_sync_tombstones', up053],
  ['054_refund_rows_redirty', up054],
  ['055_combo_sync_tombstones', up055],
  ['056_additional_fee_config_snapshot', up056],
  ['057_menu_statistics_manage_backup_backfill', up057],
  ['058_refund_type_split', up058],
  ['059_legacy_created_at_localtime', up059],
  ['060_member_levels_sync_columns', up060],
  ['061_combo_items_is_optional', up061],
  ['062_reservations_updated_index', up062],
  ['063_cloud_image_map', up063],
  ['064_order_items_stock_deducted', up064],
  ['065_weigh_decimal', up065],
  ['066_member_delete_manager_backfill', up066],
]
