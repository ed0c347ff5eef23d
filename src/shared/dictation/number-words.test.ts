import { expect, test } from 'vitest'
import { numbersIn } from './spoken-numbers.ts'

test.each([
  ['Wir brauchen einhundertfünfundzwanzig Stühle am einundzwanzigsten.', [125, 21]],
  ['Es kostet zwei Komma fünf Millionen Euro, also zwölftausendsechsundneunzig im Monat.', [2_500_000, 12_096]],
  ['Elle a soixante-douze ans et habite au quatre-vingt-dix-sept.', [72, 97]],
  ['Ça fait mille neuf cent quatre-vingts euros pour le troisième jour.', [1980, 3]],
  ['Nació en mil novecientos cuarenta y dos y tiene quinientas veintiuna vacas.', [1942, 521]],
  ['São duzentos e trinta alunos e dezasseis professores.', [230, 16]],
  ['Au venit șaptezeci și cinci de mii de oameni în nouăsprezece zile.', [75_000, 19]],
  ['В школе триста сорок учеников, двадцать пятого их будет шестьсот.', [340, 25, 600]],
  ['ค่าห้องคืนละหนึ่งพันสองร้อยบาท ห้ามจอดรถ', [1200]],
  ['Năm ngoái có hai mươi lăm người, và ba trăm lẻ năm cây.', [25, 305]],
  ['万一下雨，七十五个人要三千六百块。', [75, 3600]],
  ['어서 오십시오. 육십오 유로입니다.', [65]],
])('the numbers of a sentence are read: %s', (text, numbers) => {
  const read = numbersIn(text).filter(({ isCertain }) => isCertain)
  expect(read.map(({ digits }) => Number(digits))).toEqual(numbers)
})
