import { reactive, watch } from 'vue'
import { fail, succeed } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { useLoad } from '@/ui/core/loading'
import { useSettingsStore } from '@/ui/core/settings'
import { readSettings, textsOf, valuesOf, type Fields, type Values } from '@/ui/lib/settings/fields'

/** A form that shows `defaults` until what is stored has been read into it. */
export function useStoredForm<Form extends object>(
  failure: string,
  read: () => Promise<Form>,
  defaults: NoInfer<Form>,
) {
  const form = reactive(defaults) as Form
  const { data: stored, loading, load } = useLoad<Form | null>(failure, read, null)
  watch(stored, (values) => Object.assign(form, structuredClone(values)), { flush: 'sync' })

  /** Asked before every write: the defaults must not replace what could not be read. */
  function maySave(): boolean {
    if (stored.value) return true
    void load()
    return fail('保存失败：', '设置尚未加载，正在重新加载，请核对后再保存')
  }

  return { form, stored, loading, load, maySave }
}

/** Answers whether all were written, and tells the first reason if not. */
export async function writeSettings<F extends Fields>(
  failure: string,
  fields: F,
  values: Values<F>,
  description?: string,
): Promise<boolean> {
  const reply = await useSettingsStore().updateSettings(textsOf(fields, values), description)
  return reply.success || fail(failure, reply.error)
}

interface Options<F extends Fields> {
  read?: () => Promise<Values<F>>
  /** For rows that don't exist yet. */
  description?: string
}

/** The form of a tab whose fields are rows of `settings`; it loads at once. */
export function useSettingsForm<F extends Fields>(
  fields: F,
  { read = () => readSettings(dbQuery, fields), description }: Options<F> = {},
) {
  const { form, stored, load, maySave } = useStoredForm('加载设置失败：', read, valuesOf(fields))
  void load()

  async function save(success?: string, failure = '保存失败：'): Promise<boolean> {
    if (!maySave()) return false
    // Emptied boxes show the defaults that are stored for them.
    Object.assign(form, valuesOf(fields, textsOf(fields, form)))
    return (await writeSettings(failure, fields, form, description)) && succeed(success)
  }

  return { form, stored, maySave, save }
}
