/**
 * Every face that the editor draws text in: the family under which the page declares it, its file, and the
 * cut of which package it is. `package` is the name below @expo-google-fonts.
 *
 * @typedef {{ family: string, file: string, weight: number, package: string, cut: string }} Face
 */

/** @returns {Face} */
const face = (family, file, weight, name, cut) => ({ family, file, weight, package: name, cut })
const regular = (family, file, name) => face(family, file, 400, name, '400Regular')
const bold = (family, file, name) => face(family, file, 700, name, '700Bold')

/** Families without a bold cut are made bold by the browser. */
export const faces = [
  regular('EdInter', 'Inter-Regular.ttf', 'inter'),
  face('EdInter', 'Inter-SemiBold.ttf', 700, 'inter', '600SemiBold'),
  regular('EdMontserrat', 'Montserrat.ttf', 'montserrat'),
  bold('EdMontserrat', 'Montserrat-Bold.ttf', 'montserrat'),
  regular('EdPoppins', 'Poppins.ttf', 'poppins'),
  bold('EdPoppins', 'Poppins-Bold.ttf', 'poppins'),
  regular('EdRaleway', 'Raleway.ttf', 'raleway'),
  bold('EdRaleway', 'Raleway-Bold.ttf', 'raleway'),
  regular('EdSpaceGrotesk', 'SpaceGrotesk.ttf', 'space-grotesk'),
  bold('EdSpaceGrotesk', 'SpaceGrotesk-Bold.ttf', 'space-grotesk'),
  regular('EdOswald', 'Oswald.ttf', 'oswald'),
  regular('EdBebas', 'BebasNeue.ttf', 'bebas-neue'),
  regular('EdAnton', 'Anton.ttf', 'anton'),
  regular('EdBangers', 'Bangers.ttf', 'bangers'),
  regular('EdRighteous', 'Righteous.ttf', 'righteous'),
  regular('EdPlayfair', 'PlayfairDisplay.ttf', 'playfair-display'),
  regular('EdLora', 'Lora.ttf', 'lora'),
  bold('EdLora', 'Lora-Bold.ttf', 'lora'),
  regular('EdCinzel', 'Cinzel.ttf', 'cinzel'),
  bold('EdCinzel', 'Cinzel-Bold.ttf', 'cinzel'),
  regular('EdAbril', 'AbrilFatface.ttf', 'abril-fatface'),
  regular('EdPacifico', 'Pacifico.ttf', 'pacifico'),
  regular('EdDancing', 'DancingScript.ttf', 'dancing-script'),
  bold('EdDancing', 'DancingScript-Bold.ttf', 'dancing-script'),
  regular('EdCaveat', 'Caveat.ttf', 'caveat'),
  bold('EdCaveat', 'Caveat-Bold.ttf', 'caveat'),
  regular('EdMarker', 'PermanentMarker.ttf', 'permanent-marker'),
  regular('EdLobster', 'Lobster.ttf', 'lobster'),
  regular('EdMono', 'RobotoMono.ttf', 'roboto-mono'),
  regular('EdCourier', 'CourierPrime.ttf', 'courier-prime'),
  bold('EdCourier', 'CourierPrime-Bold.ttf', 'courier-prime'),
  regular('ZaVarur', 'NotoEmoji.ttf', 'noto-emoji'),
]
