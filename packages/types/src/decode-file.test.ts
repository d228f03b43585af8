/*
 * Checks `decodeFile` with bytes written out in hexadecimal, so that no encoder stands between the
 * tables and the bytes. The first table passes a language without an encoding of its own and so
 * leaves the choice to the bytes. The second lets the language take part, and also gives it texts
 * from elsewhere.
 */
import { expect, test } from 'vitest'
import { decodeFile } from './decode-file.ts'

// In "Größe" the bytes f6 df stand between letters and count as alone, so windows-1252 is what
// remains. In "男" the bytes c4 d0 have no neighbours, so 2 > 0 makes it gb18030.
test.each([
  [
    'a table of Excel',
    'Name;Größe;Preis\r\nMüller;3,5;12 €\r\n',
    '4e616d653b4772f6df653b50726569730d0a4dfc6c6c65723b332c353b313220800d0a',
  ],
  [
    'French',
    'Élève «\u00a0déjà\u00a0» reçu – crédit n° 7',
    'c96ce8766520aba064e96ae0a0bb207265e7752096206372e9646974206eb02037',
  ],
  ['one word', 'Größe', '4772f6df65'],
  ['Spanish', '¿Qué tal? ¡Año nuevo! Niñez', 'bf5175e92074616c3f20a141f16f206e7565766f21204e69f1657a'],
  ['Danish', 'Blåbærgrød på ø', '426ce562e6726772f8642070e520f8'],
  ['a Chinese table', '姓名,性别\n张三,男\n李四,女\n', 'd0d5c3fb2cd0d4b1f00ad5c5c8fd2cc4d00ac0eecbc42cc5ae0a'],
  ['Chinese with names', '使用Excel表格和Word文档', 'cab9d3c3457863656cb1edb8f1bacd576f7264cec4b5b5'],
  ['a single sign', '男', 'c4d0'],
  ['UTF-8 that was cut off', 'Der Müller hört Ärzte\ufffd', '446572204dc3bc6c6c65722068c3b6727420c384727a7465c3'],
])('%s is read as it was written', (_, text, hexadecimal) => {
  expect(decodeFile(Buffer.from(hexadecimal, 'hex'), 'en')).toBe(text)
})

// The German row under `ru` decodes to 5 Cyrillic signs in 4 lone groups. As 5 > 2 * 4 fails,
// windows-1251 is refused.
test.each([
  ['pl-PL', 'Nazwa;Ilość\r\nŁódź;3\r\nŻółw;5\r\n', '4e617a77613b496c6f9ce60d0aa3f3649f3b330d0aaff3b3773b350d0a'],
  ['ru', 'Имя;Цена\r\nИванов;12\r\n', 'c8ecff3bd6e5ede00d0ac8e2e0edeee23b31320d0a'],
  ['ja-JP', '品名,データ\r\n表,5\r\nｶﾅ,7\r\n', '956996bc2c8366815b835e0d0a955c2c350d0ab6c52c370d0a'],
  ['zh-TW', '姓名,我的表格\r\n', 'a96da6572ca7daaabaaaedaee60d0a'],
  ['ko', '이름,가격\r\n', 'c0ccb8a72cb0a1b0dd0d0a'],
  // From abroad.
  ['ru', 'Name;Größe\r\nMüller;für Ärzte\r\n', '4e616d653b4772f6df650d0a4dfc6c6c65723b66fc7220c4727a74650d0a'],
  ['ja', 'Élève;déjà reçu\r\nMüller;schön\r\n', 'c96ce876653b64e96ae0207265e7750d0a4dfc6c6c65723b736368f66e0d0a'],
  ['pl', '姓名,性别\n张三,男\n', 'd0d5c3fb2cd0d4b1f00ad5c5c8fd2cc4d00a'],
])('where the system speaks %s, %j is read', (language, text, hexadecimal) => {
  expect(decodeFile(Buffer.from(hexadecimal, 'hex'), language)).toBe(text)
})
