/*
 * Follows a media query in a ref, and stops listening when the surrounding scope is disposed.
 */
import { onScopeDispose, ref } from 'vue'

export function useMediaQuery(query: string) {
  const media = matchMedia(query)
  const matches = ref(media.matches)
  const follow = () => (matches.value = media.matches)
  media.addEventListener('change', follow)
  onScopeDispose(() => media.removeEventListener('change', follow))
  return matches
}
