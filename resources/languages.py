# The codes of each language: three letters, two letters ("" where there are none), and the classic number.
languages = """
eng en 0    fra fr 1    deu de 2    ita it 3    nld nl 4    swe sv 5    spa es 6    dan da 7
por pt 8    nor no 9    heb he 10   jpn ja 11   ara ar 12   fin fi 13   ell el 14   isl is 15
mlt mt 16   tur tr 17   hrv hr 18   zho zh 19   urd ur 20   hin hi 21   tha th 22   kor ko 23
lit lt 24   pol pl 25   hun hu 26   est et 27   lav lv 28   sme se 29   fao fo 30   fas fa 31
rus ru 32   zho zh 33   nld nl 34   gle ga 35   sqi sq 36   ron ro 37   ces cs 38   slk sk 39
slv sl 40   yid yi 41   srp sr 42   mkd mk 43   bul bg 44   ukr uk 45   bel be 46   uzb uz 47
kaz kk 48   aze az 49   aze az 50   hye hy 51   kat ka 52   ron ro 53   kir ky 54   tgk tg 55
tuk tk 56   mon mn 57   mon mn 58   pus ps 59   kur ku 60   kas ks 61   snd sd 62   bod bo 63
nep ne 64   san sa 65   mar mr 66   ben bn 67   asm as 68   guj gu 69   pan pa 70   ori or 71
mal ml 72   kan kn 73   tam ta 74   tel te 75   sin si 76   mya my 77   khm km 78   lao lo 79
vie vi 80   ind id 81   tgl tl 82   msa ms 83   msa ms 84   amh am 85   tir ti 86   orm om 87
som so 88   swa sw 89   kin rw 90   run rn 91   nya ny 92   mlg mg 93   epo eo 94   cym cy 128
eus eu 129  cat ca 130  lat la 131  que qu 132  grn gn 133  aym ay 134  tat tt 135  uig ug 136
dzo dz 137  jav jv 138  sun su 139  glg gl 140  afr af 141  bre br 142  iku iu 143  gla gd 144
glv gv 145  gle ga 146  ton to 147  ell el 148  kal kl 149  aze az 150
""".split()

# Languages without a classic number of their own: 0 is English.
further = """
aar aa abk ab aka ak arg an ava av ave ae bak ba bam bm bis bi bos bs cha ch che ce chu cu chv cv cor kw cos co
cre cr div dv ewe ee fij fj fry fy ful ff hat ht hau ha her hz hmo ho ibo ig ido io iii ii ile ie ina ia ipk ik
kau kr kik ki kom kv kon kg kua kj lim li lin ln ltz lb lub lu lug lg mah mh mri mi nau na nav nv nbl nr nde nd
ndo ng oci oc oji oj oss os pli pi roh rm sag sg smo sm sna sn sot st srd sc ssw ss tah ty tsn tn tso ts twi tw
ven ve vol vo wln wa wol wo xho xh yor yo zha za zul zu
""".split()
# Those that people choose on their computers and that have three letters only.
onlyThree = """
agr ast ber bem bho brx byn ceb chr ckb cmn crh csb doi dsb fil fur gez gsw hak haw hif hne hsb jbo kab kok lij lzh
mag mai mfe mhr miq mjw mni mnw nan nds nhn niu nso pap raj sah sat sco sgs shn shs sid syr szl tcy the tig tok tpi
unm wae wal yue yuw
""".split()
# What many films have in place of the usual three letters: they mean the same language.
older = """
alb sqi arm hye baq eus bur mya chi zho cze ces dut nld fre fra geo kat ger deu gre ell ice isl mac mkd mao mri may msa
per fas rum ron slo slk tib bod wel cym
""".split()
unknown = 32767


def packed(letters):
    a, b, c = (ord(letter) - 0x60 for letter in letters)
    return a << 10 | b << 5 | c


def row(letters3, letters2, classic, written=""):
    letters2 = int.from_bytes(letters2.encode(), "big")
    return code(letters3 + " ") + u16(letters2, packed(written or letters3), int(classic), 0)


rows = [languages[i : i + 3] for i in range(0, len(languages), 3)]
rows += [("nob", "nb", 9), ("nno", "nn", 9), ("und", "", unknown)]
rows += [(*further[i : i + 2], unknown) for i in range(0, len(further), 2)]
rows += [(letters, "", unknown) for letters in onlyThree]
usual = {row[0]: row for row in reversed(rows)}
rows += [(*usual[older[i + 1]], older[i]) for i in range(0, len(older), 2)]
resource("ISOL", -19103, u16(0) + b"".join(row(*each) for each in rows))

# Their names, for people who say what language a movie is to speak: a table of numbers and texts.
names = """
en English|fr French|de German|it Italian|nl Dutch|sv Swedish|es Spanish|da Danish|pt Portuguese|no Norwegian
he Hebrew|ja Japanese|ar Arabic|fi Finnish|el Greek|is Icelandic|mt Maltese|tr Turkish|hr Croatian|zh Chinese
ur Urdu|hi Hindi|th Thai|ko Korean|lt Lithuanian|pl Polish|hu Hungarian|et Estonian|lv Latvian|se Sami|fo Faroese
fa Persian|ru Russian|ga Irish|sq Albanian|ro Romanian|cs Czech|sk Slovak|sl Slovenian|yi Yiddish|sr Serbian
mk Macedonian|bg Bulgarian|uk Ukrainian|be Belarusian|uz Uzbek|kk Kazakh|az Azerbaijani|hy Armenian|ka Georgian
ky Kyrgyz|tg Tajik|tk Turkmen|mn Mongolian|ps Pashto|ku Kurdish|ks Kashmiri|sd Sindhi|bo Tibetan|ne Nepali
sa Sanskrit|mr Marathi|bn Bengali|as Assamese|gu Gujarati|pa Punjabi|or Odia|ml Malayalam|kn Kannada|ta Tamil
te Telugu|si Sinhala|my Burmese|km Khmer|lo Lao|vi Vietnamese|id Indonesian|tl Tagalog|ms Malay|am Amharic
ti Tigrinya|om Oromo|so Somali|sw Swahili|rw Kinyarwanda|rn Rundi|ny Nyanja|mg Malagasy|eo Esperanto|cy Welsh
eu Basque|ca Catalan|la Latin|qu Quechua|gn Guarani|ay Aymara|tt Tatar|ug Uyghur|dz Dzongkha|jv Javanese
su Sundanese|gl Galician|af Afrikaans|br Breton|iu Inuktitut|gd Scottish Gaelic|gv Manx|to Tongan|kl Greenlandic
"""
names = dict(name.split(" ", 1) for line in names.strip().splitlines() for name in line.split("|"))
resource("tabL", 1024, u16(0, 0) + b"".join(
    u16(0, int(languages[i + 2])) + pstring(names[languages[i + 1]]) for i in range(0, len(languages), 3)))
