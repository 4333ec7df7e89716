import { placeholder } from './unbuilt'

export const autoLaunchHandlers = {
  'auto-launch:get': placeholder,
  'auto-launch:info': placeholder,
  'auto-launch:set': placeholder,
}
