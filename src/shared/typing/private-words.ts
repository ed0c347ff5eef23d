/**
 * What private numbers are called in the languages of the interface, as parts of regular expressions. "~" stands for
 * any letters, as in "~code" for "Zugangscode"; a blank may be a hyphen, or missing.
 */
const WORDS = {
  /** Good for one time, or for a door */
  code: {
    en: 'code|otp|pin|one time|verification|2fa',
    ko: '인증|일회용|승인 번호|확인 번호|코드|핀 번호',
    ja: 'コード|認証|ワンタイム|暗証番号',
    zh: '验证|动态码|口令',
    'zh-TW': '驗證|認證|動態碼',
    es: 'código|verificación',
    fr: 'vérification',
    de: '~code|tan|geheim (?:zahl|nummer)',
    pt: 'código|verificação',
    ru: 'код|кода|пин|пинкод|подтверждени~',
    th: 'รหัส|ยืนยัน',
    vi: 'mã|xác (?:minh|nhận|thực)',
  },
  password: {
    en: 'password|passphrase|passcode|passwd|pwd|pw|(?:recovery|seed|secret|private|access|security|api|wi fi|wpa2?|network) (?:phrase|key|token|question|answer)',
    ko: '비밀 번호|비번|암호(?!화)|패스워드|(?:복구|시드) (?:문구|구문|키)|보안 질문',
    ja: 'パスワード|(?:リカバリー|シード) フレーズ|秘密鍵|秘密の質問',
    zh: '密码|助记词|私钥|密保',
    'zh-TW': '密碼|助記詞|私鑰',
    es: 'contraseña|(?<!palabras? )clave|frase (?:de recuperación|semilla)|pregunta (?:secreta|de seguridad)',
    fr: 'mot de passe|(?:phrase|clé|question) (?:de (?:récupération|sécurité)|secrète|privée|wi fi)',
    de: '~passwort|~kennwort|(?:wlan|netzwerk|api|sicherheits|wiederherstellungs) (?:schlüssel|phrase|frage|antwort)',
    pt: 'senha|frase (?:de recuperação|semente)|pergunta (?:secreta|de segurança)',
    ru: 'парол~|(?:сид|секретн~) (?:фраза|вопрос|ключ)',
    th: 'รหัสผ่าน',
    vi: 'mật khẩu',
  },
  /** On the back of a card */
  cardCode: {
    en: 'cvc2?|cvv2?|security code',
    ko: '보안 코드',
    ja: 'セキュリティ コード',
    zh: '安全码',
    'zh-TW': '安全碼',
    es: 'código de seguridad',
    fr: 'cryptogramme',
    de: '~prüf(?:nummer|ziffer)',
    pt: 'código de segurança',
    ru: 'код безопасности',
    th: 'รหัสความปลอดภัย',
    vi: 'mã bảo mật',
  },
  /** With which people pay */
  card: {
    en: 'card (?:number|no)|(?:credit|debit|bank|payment) card',
    ko: '카드 (?:번호|비밀)|(?:신용|체크) 카드',
    ja: 'カード番号|クレジット カード',
    zh: '卡号|信用卡|银行卡',
    'zh-TW': '卡號|信用卡|金融卡',
    es: 'número de (?:la )?tarjeta|tarjeta de (?:crédito|débito)',
    fr: '(?:numéro|n°) de (?:la )?carte|carte (?:de (?:crédit|débit|paiement)|bancaire|bleue)',
    de: 'karten (?:nummer|nr)|kreditkarte~',
    pt: 'número do cartão|cartão de (?:crédito|débito)',
    ru: 'номер карты|банковск~ карт~',
    th: 'เลขบัตร|บัตร(?:เครดิต|เดบิต)',
    vi: 'số thẻ|thẻ (?:tín dụng|ghi nợ|ngân hàng)',
  },
  account: {
    en: 'account (?:number|no|id|(?=\\d))|bank account|sort code|routing number|iban|bic',
    ko: '계좌|통장',
    ja: '口座',
    zh: '账号|账户',
    'zh-TW': '帳號|帳戶',
    es: 'número de (?:la )?cuenta|cuenta (?:bancaria|corriente)|clabe',
    fr: '(?:numéro|n°) de compte|compte bancaire',
    de: 'konto (?:nummer|nr|verbindung|(?=\\d))|bankleitzahl|blz',
    pt: 'número da conta|conta (?:bancária|corrente)',
    ru: 'номер сч[её]та|расч[её]тный сч[её]т',
    th: '(?:เลข|ชื่อ)[\\p{L}\\p{M}]*บัญชี',
    vi: 'tài khoản',
  },
  /** The papers and numbers that tell one person or firm from all others */
  identity: {
    en: 'social security|ssn|passport|national id|id (?:number|card|no)|identity (?:number|card|document)|tax (?:id|number)|driv(?:er.?s?|ing) licen[sc]e|licen[sc]e number|(?:national )?insurance (?:number|no)|national insurance|ni number',
    ko: '주민 (?:등록)? 번호|등록 번호|여권|면허|사업자 번호|보험 번호',
    ja: 'マイナンバー|個人番号|パスポート|旅券|免許証|保険(?:証| 番号)',
    zh: '身份证|护照|驾驶证|社保',
    'zh-TW': '身分證|護照|駕照|健保',
    es: 'pasaporte|dni|nie|nif|cédula|(?:documento|número) de identidad|segur(?:idad|o) social|(?:carn[eé]t?|permiso) de conducir',
    fr: 'passeport|(?:pièce|carte) d.identité|sécurité sociale|sécu|permis de conduire|numéro fiscal',
    de: '~ausweis~|reisepass|führerschein~|steuer (?:id|nummer|nr)|~versicherungs (?:nummer|nr)',
    pt: 'passaporte|cpf|cnpj|rg|identidade|carta de condução|cnh',
    ru: 'паспорт~|инн|снилс|водительск~ удостоверени~|полис~',
    th: 'หนังสือเดินทาง|ประจำตัว|ใบขับขี่|บัตรประชาชน',
    vi: 'hộ chiếu|căn cước|cccd|cmnd|chứng minh|mã số thuế|bằng lái',
  },
  telephone: {
    en: '(?:tele|cell|mobile )?phone(?: (?:number|no))?|tel|mobile (?:number|no)',
    ko: '전화|휴대 폰|핸드폰|연락처',
    ja: '電話|携帯|連絡先',
    zh: '电话|手机',
    'zh-TW': '電話|手機',
    es: 'teléfono|móvil|celular',
    fr: 'téléphone|(?:numéro|n°) de (?:portable|mobile)',
    de: '~telefon~|(?:handy|mobil|ruf) nummer',
    pt: 'telefone|telemóvel|celular',
    ru: 'телефон~',
    th: 'โทรศัพท์|เบอร์|โทร',
    vi: 'điện thoại',
  },
  /** Fields alone are called so: how people sign in, and where they are reached */
  signIn: {
    en: 'e mail|~address~|url|link|(?:user|member|customer) (?:name|id|number)|log in|sign in|(?:account|mobile|user|id)(?=[\\s*:]*$)',
    ko: '메일|주소|링크|아이디|사용자 (?:이름|명|id)|회원 번호|id(?=[\\s*:]*$)',
    ja: 'メール|アドレス|リンク|(?:ユーザー|ログイン)(?:名|id)|会員番号',
    zh: '邮箱|邮件|地址|链接|用户名|登录名',
    'zh-TW': '郵件|信箱|連結|使用者名稱',
    es: 'correo~|dirección|enlace|usuario|nombre de usuario',
    fr: 'courriel|adresse~|lien|(?:nom d.)?utilisateur|identifiant',
    de: '~adresse~|~benutzer~|nutzername|anmeldename|kennung',
    pt: 'endereço|usuário|utilizador',
    ru: 'почт~|адрес~|ссылк~|логин~|имя пользователя',
    th: 'อีเมล|ที่อยู่|ลิงก์|ชื่อผู้ใช้',
    vi: 'thư điện tử|địa chỉ|liên kết|tên (?:đăng nhập|người dùng)',
  },
  /** Behind these follows a telephone's number */
  call: {
    en: 'call|text|ring|(?:my|our|his|her) number',
  },
  /** How long a card is good */
  expiry: {
    en: 'exp~|valid~',
    ko: '유효|만료',
    ja: '有効',
    zh: '有效',
    es: 'válid~|vence|caduca',
    fr: 'valable|expir~',
    de: 'gültig~',
    ru: 'действ~',
    th: 'หมดอายุ',
    vi: 'hết hạn',
  },
  /** These have numbers that everybody may know: "ZIP code 94105", "에러 코드 1234" */
  thing: {
    en: 'order|invoice|ticket|tracking|isbn|error|exit|status|zip|post~|area|country|source',
    ko: '주문|송장|운송장|에러|오류|우편|지역|국가',
    ja: '注文|エラー|郵便|〒',
    zh: '订单|错误|邮政|邮编',
    'zh-TW': '訂單|錯誤|郵遞',
    es: 'pedido|error',
    fr: 'commande|erreur',
    de: 'bestell~|~auftrag~|rechnung~|fehler~|plz',
    pt: 'encomenda|erro|cep',
    ru: 'заказ~|ошибк~|индекс',
    th: 'คำสั่งซื้อ|ข้อผิดพลาด|ไปรษณีย์',
    vi: 'đơn hàng|lỗi|bưu chính',
  },
} satisfies Record<string, Partial<Record<string, string>>>

export type PrivateKind = keyof typeof WORDS

/** Languages that write no blanks between words, or join endings to them. */
const JOINED = new Set(['ko', 'ja', 'zh', 'zh-TW', 'th'])

/** Any of these words, for a regular expression with the flags "iu". */
export function wordsFor(...kinds: PrivateKind[]): string {
  const patterns = kinds.flatMap((kind) =>
    Object.entries(WORDS[kind]).map(([language, words]) => {
      const pattern = words.replaceAll(' ', '[ -]?').replaceAll('~', '\\p{L}*')
      return JOINED.has(language) ? pattern : `(?<!\\p{L})(?:${pattern})(?!\\p{L})`
    }),
  )
  return `(?:${patterns.join('|')})`
}
