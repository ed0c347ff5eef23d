const digitsOf = (number: string) => Array.from(number.replace(/\D/g, ''), Number)

/** By Luhn's rule */
export function isCard(number: string): boolean {
  const doubled = digitsOf(number).reverse()
  const sum = doubled.reduce((sum, digit, place) => sum + (place % 2 ? (digit * 2) % 9 || digit : digit), 0)
  return sum % 10 === 0
}

export function isIban(number: string): boolean {
  const plain = number.replaceAll(' ', '').toUpperCase()
  const digits = `${plain.slice(4)}${plain.slice(0, 4)}`.replace(/[A-Z]/g, (letter) => String(parseInt(letter, 36)))
  return BigInt(digits) % 97n === 1n
}

/** A business number of Korea */
export function isKoreanFirm(number: string): boolean {
  const digits = digitsOf(number)
  const weights = [1, 3, 7, 1, 3, 7, 1, 3, 5, 1]
  const sum = digits.reduce((sum, digit, place) => sum + digit * (weights[place] ?? 0), 0)
  return (sum + Math.floor(((digits[8] ?? 0) * 5) / 10)) % 10 === 0
}

/** A Spanish identity number, also of foreigners */
export function isSpaniard(number: string): boolean {
  const digits = number.toUpperCase().replace(/^[XYZ]/, (letter) => String('XYZ'.indexOf(letter)))
  return 'TRWAGMYFPDXBNJZSQVHLCKE'[parseInt(digits, 10) % 23] === digits.at(-1)
}
