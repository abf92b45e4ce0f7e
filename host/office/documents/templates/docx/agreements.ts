/*
 * Composes four legal and HR document templates as constants, built once when the module loads.
 * Each passes a label and a content list to businessDocument, which turns plain strings into body
 * paragraphs, splices in the arrays that chapter and signatures return, and adds the company
 * header and footer. Square brackets mark the parts to be filled in, and wording outside them is
 * fixed text of the finished document. The label's category decides the heading under which
 * listOfficeTemplates shows a template.
 */
import { bodyParagraph, spacerParagraph, titleBlock } from "../../model/docx-elements.ts";
import {
  boxPairs,
  bullets,
  businessDocument,
  chapter,
  dataTable,
  factTable,
  signatureLines,
  signatures,
} from "./building-blocks.ts";

const ndaSignature = signatureLines("[Signatory Name]", "[Title]", "[Date]");

/**
 * The strings that stand alone in the list, such as the two party clauses, become one body
 * paragraph each. The witness sentence calls bodyParagraph itself because a plain string cannot
 * carry the italic option. boxPairs adds no space of its own, unlike signatures, so the spacer of
 * 240 before it keeps the boxes off the text above. Clause numbers are typed into the titles, so
 * inserting a clause means renumbering those after it by hand.
 */
export const nda = businessDocument(
  {
    title: "Non-Disclosure Agreement",
    category: "Legal",
    description: "Mutual NDA with confidentiality, term, and return-of-materials clauses.",
  },
  [
    titleBlock("NON-DISCLOSURE AGREEMENT", "Mutual Confidentiality"),
    "This Non-Disclosure Agreement (the “Agreement”) is entered into as of [Effective Date] between the following parties, each of which may disclose and receive information under it:",
    "(1) [Disclosing Party Name], located at [Disclosing Party Address]; and",
    "(2) [Receiving Party Name], located at [Receiving Party Address].",
    chapter(
      "1. Purpose",
      "[Describe why the information is shared, for example to evaluate a possible business relationship.]",
    ),
    chapter(
      "2. Confidential Information",
      "“Confidential Information” means all non-public information that one party discloses to the other, in any form, including [business plans, financial data, customer lists, source code and trade secrets].",
    ),
    chapter(
      "3. Obligations",
      bullets(
        "The receiving party shall hold Confidential Information in strict confidence and use it only for the purpose stated above.",
        "It shall not disclose Confidential Information to any third party without prior written consent.",
        "It shall protect Confidential Information with at least the care that it uses for its own, and with no less than reasonable care.",
      ),
    ),
    chapter(
      "4. Exclusions",
      "These obligations do not apply to information that (a) is or becomes public through no fault of the receiving party; (b) the receiving party already lawfully held; (c) the receiving party develops independently; or (d) it receives from a third party without restriction.",
    ),
    chapter(
      "5. Term",
      "This Agreement remains in effect for [Number] years from its effective date. The duty of confidentiality survives its end for [Survival Period].",
    ),
    chapter(
      "6. Return of Materials",
      "On termination or on request, the receiving party shall return or destroy all Confidential Information and certify in writing that it has done so.",
    ),
    chapter(
      "7. Governing Law",
      "This Agreement is governed by the laws of [Jurisdiction / State / Country].",
    ),
    spacerParagraph(160),
    bodyParagraph(
      "In witness whereof, the parties have signed this Agreement as of its effective date.",
      { italic: true },
    ),
    spacerParagraph(240),
    boxPairs([
      ["DISCLOSING PARTY", ndaSignature],
      ["RECEIVING PARTY", ndaSignature],
    ]),
  ],
);

/**
 * The fee columns add up to 5760 + 2160 + 2160 = 10080, the same as the 2520 + 7560 of the fact
 * table above, so both tables are equally wide. dataTable formats only the first row as a header;
 * the "Total" row is an ordinary one, and its empty middle text keeps the total fee in the third
 * column. That fee is a placeholder and is not summed from the rows. Client and provider use
 * differently worded name and title placeholders, so the two signatories can be told apart by
 * their text.
 */
export const statementOfWork = businessDocument(
  {
    title: "Statement of Work",
    category: "Legal",
    description: "Scope, deliverables, fees, and acceptance terms for a client engagement.",
  },
  [
    titleBlock("STATEMENT OF WORK", "[Project Name]"),
    factTable({
      CLIENT: "[Client Name]",
      PROVIDER: "[Company Name]",
      PERIOD: "[Start Date] to [End Date]",
    }),
    chapter(
      "1. Scope",
      "[Describe the work to be done and the outcome it should achieve.]",
      "Not included: [Work that is out of scope].",
    ),
    chapter(
      "2. Deliverables and Fees",
      dataTable(
        [5760, 2160, 2160],
        [
          ["Deliverable", "Due", "Fee"],
          ["[Deliverable one]", "[Due date one]", "[Fee one]"],
          ["[Deliverable two]", "[Due date two]", "[Fee two]"],
          ["Total", "", "[Total fee]"],
        ],
      ),
    ),
    chapter(
      "3. Payment",
      "Each deliverable is invoiced on acceptance. Invoices are payable within [Payment Days] days.",
    ),
    chapter(
      "4. Acceptance",
      "The client reviews each deliverable within [Review Days] business days and either accepts it or describes in writing what must be corrected.",
    ),
    chapter(
      "5. Changes",
      "A change of scope, schedule or fees takes effect only when both parties have agreed to it in writing.",
    ),
    signatures(
      ["CLIENT", signatureLines("[Client Signatory]", "[Client Signatory Title]", "[Date]")],
      ["PROVIDER", signatureLines("[Provider Signatory]", "[Provider Signatory Title]", "[Date]")],
    ),
  ],
);

/**
 * The keys of the fact table are the printed labels, and their order here is the order of the
 * rows. The candidate's name and job title recur in the acceptance box with the same wording as in
 * the letter, since they mean the same person and position. The date beside the candidate's
 * signature is a drawn line instead of a bracketed placeholder, so it stays blank for completion
 * by hand when the letter is signed.
 */
export const offerLetter = businessDocument(
  {
    title: "Offer Letter",
    category: "HR",
    description: "Employment offer with position, compensation, conditions, and acceptance.",
  },
  [
    titleBlock("Offer of Employment", "[Date]"),
    "Dear [Candidate Name],",
    "We are delighted to offer you the position of [Job Title] at [Company Name]. These are the terms of our offer:",
    factTable({
      "START DATE": "[Start Date]",
      "REPORTS TO": "[Manager Name]",
      LOCATION: "[Work Location]",
      "BASE SALARY": "[Salary] per year",
      "BONUS / EQUITY": "[Bonus or equity]",
    }),
    chapter(
      "Benefits",
      bullets("[Health and retirement benefits]", "[Paid time off]", "[Other benefits]"),
    ),
    chapter(
      "Conditions",
      "This offer depends on [Conditions, such as references and proof of the right to work].",
    ),
    chapter(
      "Acceptance",
      "To accept, please sign and return this letter by [Response Deadline]. We look forward to working with you.",
    ),
    signatures(
      ["FOR THE COMPANY", signatureLines("[Signatory Name]", "[Signatory Title]", "[Date]")],
      ["ACCEPTED BY", signatureLines("[Candidate Name]", "[Job Title]", "__________________")],
    ),
  ],
);

/**
 * The responsibilities table repeats the 2520 and 7560 column widths of factTable, so its columns
 * line up with those of the owner table at the top. Those widths are written out in both places,
 * and a change to one needs the same change to the other. The review clause repeats "[Policy
 * Owner]" exactly as in the fact table because both name the same owner.
 */
export const policy = businessDocument(
  {
    title: "Company Policy",
    category: "HR",
    description: "Policy with purpose, scope, rules, responsibilities, and review.",
  },
  [
    titleBlock("[Policy Title]", "Company Policy"),
    factTable({ OWNER: "[Policy Owner]", EFFECTIVE: "[Effective Date]", VERSION: "[Version]" }),
    chapter("1. Purpose", "[Explain why this policy exists and what it protects.]"),
    chapter("2. Scope", "This policy applies to [People, systems and places covered]."),
    chapter("3. Policy", bullets("[First rule.]", "[Second rule.]", "[Third rule.]")),
    chapter(
      "4. Responsibilities",
      dataTable(
        [2520, 7560],
        [
          ["Role", "Responsibility"],
          ["Employees", "[What every employee must do]"],
          ["Managers", "[What managers must ensure]"],
        ],
      ),
    ),
    chapter("5. Compliance", "[Describe how to report a breach and what follows from one.]"),
    chapter(
      "6. Review",
      "[Policy Owner] reviews this policy every [Review Period] and approves any exception in writing.",
    ),
  ],
);
