import { configureKitWords } from '../kit/kit-words.ts'
import { translate } from '../text/translate.ts'

/** From now on the kit speaks the language of the interface. */
export function installKitTexts(): void {
  configureKitWords((name) => translate(`desktop.shared.kit.${name}`, {}, ''))
}
